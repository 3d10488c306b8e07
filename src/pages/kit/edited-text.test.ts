/*
 * Checks when `editedText` takes over a stored value and when it leaves the field alone, and that
 * a text given to `noteUnsaved` comes back under its own address.
 */
import { expect, it } from 'vitest';
import { nextTick, ref } from 'vue';
import { editedText, noteUnsaved } from './edited-text.ts';

it('a field follows what others store, and keeps what is written in it', async () => {
  const stored = ref<string | undefined>('Launch');
  const text = editedText(() => stored.value, 'name');
  const after = async (name?: string): Promise<string> => {
    stored.value = name;
    await nextTick();
    return text.value;
  };
  // A stored value that becomes undefined does not empty the field.
  expect([await after('Launch party'), await after()]).toEqual(['Launch party', 'Launch party']);
  // Makes "Launch party" the former value of the next change; the field then holds something else
  // and is left alone.
  await after('Launch party');
  text.value = 'Our launch';
  expect(await after('Summer party')).toBe('Our launch');
});

it('what could not be saved is there again in its field, and only there', () => {
  noteUnsaved('goal', 'Written in an outage');
  const read = (): string[] => ['goal', 'name'].map((address) => editedText(() => 'stored', address).value);
  expect(read()).toEqual(['Written in an outage', 'stored']);
  noteUnsaved('goal');
  expect(read()).toEqual(['stored', 'stored']);
});
