// @vitest-environment happy-dom
import { mount } from '@vue/test-utils';
import { expect, it } from 'vitest';
import type { AgentCandidate } from './group-members.ts';
import GroupMemberSelectDialog from './GroupMemberSelectDialog.vue';

it('who joins or leaves while members are chosen is shown so, and nobody is changed whom the user has not touched', async () => {
  const agents = ['reader', 'writer', 'third'].map((id): AgentCandidate => ({
    id,
    name: id,
    role: 'member',
    isMain: false,
    isFixed: false,
    isCurrentMember: false,
  }));
  // The dialog starts with reader as the one member, and nothing has been touched yet.
  const dialog = mount(GroupMemberSelectDialog, {
    props: {
      people: [],
      agents,
      baselineSelectedIds: ['reader'],
      fixedAgentIds: [],
      loading: false,
      submitting: false,
    },
  });
  const choices = dialog.findAll('[data-skin-id="groupMemberSelect-agent"]');
  // Reads the attributes anew at each call, so it shows the state after the latest render.
  const chosen = () => choices.map((choice) => choice.attributes('aria-pressed'));
  await choices[2]!.trigger('click');
  // While the dialog is open, reader leaves and writer joins from outside.
  await dialog.setProps({ baselineSelectedIds: ['writer'] });
  expect(chosen()).toEqual(['false', 'true', 'true']);
  await dialog.get('[data-skin-id="groupMemberSelect-confirm"]').trigger('click');
  // The staged ids follow the new baseline plus the user's own choice. Only third counts as
  // touched, so neither reader nor writer is changed by confirming.
  const selection = { baselineSelectedIds: ['writer'], stagedSelectedIds: ['writer', 'third'], touchedIds: ['third'] };
  expect(dialog.emitted('confirm')).toEqual([[selection]]);
});
