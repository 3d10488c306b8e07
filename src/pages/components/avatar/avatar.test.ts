// @vitest-environment happy-dom
import { enableAutoUnmount, mount } from '@vue/test-utils';
import { afterEach, describe, expect, it } from 'vitest';
import { nextTick } from 'vue';
import { Avatar } from './index.ts';

// An attached avatar or a picker left open by one test would otherwise still be in the document
// when the next one searches it.
enableAutoUnmount(afterEach);

const shown = (props: InstanceType<typeof Avatar>['$props']) => parts(mount(Avatar, { props }));
/**
 * Lists what the avatar draws, in document order and without the first marked element. A part
 * marked avatarPicker-avatar-initials with the text A becomes "initials:A"; a part without text
 * gives its bare name.
 */
const parts = (avatar: ReturnType<typeof mount>) =>
  avatar
    .findAll('[data-skin-id]')
    .slice(1)
    .map(
      (part) =>
        part.attributes('data-skin-id')!.replace('avatarPicker-avatar-', '') + (part.text() && `:${part.text()}`),
    );

// Each row holds a title, the props and the expected parts. The emoji consists of several code
// points that must stay together, leading blanks do not count as an initial, and number 9 lies
// past the eight presets, so the fallback is drawn.
it.each<[string, InstanceType<typeof Avatar>['$props'], string[]]>([
  ['a person', { name: ' ann' }, ['initials:A']],
  ['a person whose name begins with an emoji', { name: '👩‍💻 ann' }, ['initials:👩‍💻']],
  ['a nameless person', {}, ['i']],
  ['a silhouette', { name: 'ann', fallback: 'user-icon' }, ['user-fallback']],
  ['an agent', { type: 'agent', name: 'otto' }, ['default', 'default-eye']],
  ['the last preset', { type: 'agent', defaultAvatarType: 8 }, ['default', 'default-image', 'default-eye']],
  ['no such preset', { type: 'agent', defaultAvatarType: 9, name: 'otto', fallback: 'initials' }, ['initials:O']],
  ['a main agent', { type: 'agent', isMainAgent: true }, ['image']],
  [
    'a main agent with a preset',
    { type: 'agent', isMainAgent: true, defaultAvatarType: 3 },
    ['default', 'default-eye'],
  ],
  ['a group, never its picture', { type: 'group', name: ' team', src: 'x.png' }, ['group-initial:t', 'i']],
  ['a nameless group', { type: 'group' }, ['i']],
])('draws %s', (_, props, expected) => expect(shown(props)).toEqual(expected));

it('gives up a picture that fails until another one comes', async () => {
  const avatar = mount(Avatar, { props: { type: 'agent', src: ' a.png ', name: 'otto' } });
  await avatar.get('img').trigger('error');
  // The name does not come back as initials after the failure, and the event has gone out once,
  // without arguments.
  expect([parts(avatar), avatar.emitted('image-error')]).toEqual([['i'], [[]]]);
  await avatar.setProps({ src: 'b.png' });
  expect(avatar.get('img').attributes('src')).toBe('b.png');
});

describe('choosing a picture', () => {
  // Searches the whole document and not the wrapper, so the picker is found wherever it is
  // rendered.
  const picker = () => document.querySelector('[data-skin-id="avatarPicker-root"]');
  const editor = (disabled = false) =>
    mount(Avatar, { props: { type: 'agent', isEdit: true, disabled }, attachTo: document.body });

  it('offers nothing while disabled', async () => {
    await editor(true).trigger('click');
    expect(picker()).toBeNull();
  });

  it('tells a preset and every file, the same one again, too', async () => {
    const avatar = editor();
    await avatar.trigger('click');
    // The label is matched in either language because the test sets no locale.
    document.querySelector<HTMLElement>('[aria-label="Default avatar 4"], [aria-label="默认头像 4"]')!.click();
    await nextTick();
    expect(avatar.emitted('defaultAvatarChange')).toEqual([[4]]);

    const file = new File(['x'], 'me.png', { type: 'image/png' });
    const chooseFile = async () => {
      await avatar.trigger('click');
      const field = picker()!.querySelector('input')!;
      // A script cannot fill the files of an input with a plain array, so an own property covers
      // them. It must be configurable, or a second call that meets the same element would throw.
      Object.defineProperty(field, 'files', { value: [file], configurable: true });
      field.dispatchEvent(new Event('change'));
      await nextTick();
    };
    await chooseFile();
    // The same File object is chosen twice on purpose: the second choice has to be told like the
    // first.
    await chooseFile();
    expect(avatar.emitted('customAvatarChange')).toEqual([[{ raw: file }], [{ raw: file }]]);
  });
});
