import { expect, test } from 'vitest';
import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';
import {
  AgentPermissionMode,
  claudePermissionMode,
  codexApprovalPolicy,
  codexTurnPermissionSettings,
  PermissionModeState,
} from './permission-modes.ts';

test('no mode but full access lets an agent out of its bounds unasked', () => {
  const asked = (mode: PermissionMode) => [
    claudePermissionMode(mode),
    codexApprovalPolicy(mode),
    codexTurnPermissionSettings(mode).sandboxPolicy.type,
  ];
  expect(asked('ask')).toEqual([
    'default',
    { approvalPolicy: 'untrusted', sandboxPolicy: 'danger-full-access' },
    'dangerFullAccess',
  ]);
  expect(asked('auto_safe')).toEqual([
    'acceptEdits',
    { approvalPolicy: 'on-request', sandboxPolicy: 'workspace-write' },
    'workspaceWrite',
  ]);
  expect(asked('full_access')).toEqual([
    'bypassPermissions',
    { approvalPolicy: 'never', sandboxPolicy: 'danger-full-access' },
    'dangerFullAccess',
  ]);
});

test('a choice becomes the applied mode when the agent confirms it', () => {
  const told: string[] = [];
  const state = new PermissionModeState('ask', {
    onSelected: (mode) => told.push(`selected ${mode}`),
    onApplied: (mode) => told.push(`applied ${mode}`),
  });
  state.requestForNextTurn('ask');
  state.requestForNextTurn('auto_safe');
  expect(state.beginNextTurnMode()).toBe('auto_safe');

  state.requestForNextTurn('full_access');
  expect(() => state.confirmNextTurnMode('full_access')).toThrow('permission_mode_confirmation_mismatch');
  expect(state.getAppliedMode()).toBe('ask');
  state.confirmNextTurnMode('auto_safe');
  state.confirmNextTurnMode('full_access');
  state.confirmNextTurnMode('full_access');

  expect(told).toEqual(['selected auto_safe', 'selected full_access', 'applied auto_safe', 'applied full_access']);
});

test('a message that was not sent leaves the choice for the next one', () => {
  const state = new PermissionModeState();
  state.requestForNextTurn('full_access');
  state.rejectNextTurnMode(state.beginNextTurnMode());
  expect([state.getAppliedMode(), state.getModeForNextTurn()]).toEqual(['ask', 'full_access']);
});

test('an unconfirmed change has to be sent again, even back to the mode before', () => {
  const agent = new AgentPermissionMode('ask');
  expect(agent.isIn('ask')).toBe(true);
  agent.doubt();
  expect(agent.isIn('ask')).toBe(false);
  agent.confirm('ask');
  expect(agent.isIn('ask')).toBe(true);
});
