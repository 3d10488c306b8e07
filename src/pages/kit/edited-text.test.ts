import { expect, it } from 'vitest';
import { nextTick, ref } from 'vue';
import { editedText } from './edited-text.ts';

it('a field follows what others store, and keeps what is written in it', async () => {
  const stored = ref<string | undefined>('Launch');
  const text = editedText(() => stored.value);
  const after = async (name?: string): Promise<string> => {
    stored.value = name;
    await nextTick();
    return text.value;
  };
  expect([await after('Launch party'), await after()]).toEqual(['Launch party', 'Launch party']);
  await after('Launch party');
  text.value = 'Our launch';
  expect(await after('Summer party')).toBe('Our launch');
});
