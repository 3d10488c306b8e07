import { expect, test } from 'vitest';
import { businessCodecs } from './remote-operations.ts';
import { remoteContentItemCodec, remoteResourceCodec, remoteTurnCodec } from './remote-runtime.ts';

const session = { vendorType: 'claude_code', nativeSessionId: 's' };
const operationId = 'o';
const message = { operationId, text: '', resourceIds: [] };

test.each<[operation: string, input: unknown, isGood: boolean]>([
  ['getSnapshot', {}, true],
  ['getSnapshot', { session }, false],
  ['listSessions', { scope: 'recent', pageSize: 150 }, true],
  ['listSessions', { scope: 'all_recent', pageSize: 150 }, false],
  ['listSessions', { scope: 'project', pageSize: 10 }, true],
  ['listSessions', { scope: 'working_directory', pageSize: 10, groupKey: `wd_${'a'.repeat(43)}` }, true],
  ['listSessions', { scope: 'working_directory', pageSize: 10, groupKey: '/home/ann' }, false],
  ['submitMessage', { ...message, session }, true],
  ['submitMessage', { ...message, session, draftId: 'd' }, false],
  ['submitMessage', message, false],
  ['submitMessage', { ...message, session: { ...session, vendorType: 'codex' } }, false],
  ['submitMessage', { ...message, session, text: 'x'.repeat(1_048_577) }, false],
  ['setDraftProject', { operationId, draftId: 'd', projectId: null }, true],
  ['updateProject', { operationId, projectId: 'p', hidden: true }, true],
  ['updateProject', { operationId, projectId: 'p', hidden: false }, false],
  ['updateProject', { operationId, projectId: 'p', name: 'a'.repeat(101) }, false],
  ['renameSession', { operationId, session, name: 'a\nb' }, false],
  ['cancelTurn', { operationId, session, turnId: 't' }, false],
])('%s with %j', (operation, input, isGood) => {
  const parse = () => businessCodecs.parseOperationInput(operation, input);
  if (isGood) expect(parse()).toEqual(input);
  else expect(parse).toThrow('protocol_version_unsupported');
});

test('names lose the blanks around them; what no browser may ask is refused by name', () => {
  const input = { operationId, projectId: 'p', name: ' Alpha ' };
  expect(businessCodecs.parseOperationInput('updateProject', input)).toEqual({ ...input, name: 'Alpha' });
  for (const operation of ['pinSession', 'constructor']) {
    expect(() => businessCodecs.parseOperationInput(operation, {})).toThrow('type_denied');
  }
});

test('a record that says more than it may names the place, not the reason', () => {
  const file = { resourceId: 'r', kind: 'file', name: 'a.txt', availability: 'available' };
  expect(remoteResourceCodec.parse({ ...file, capability: 'c'.repeat(43) })).toMatchObject(file);
  for (const wrong of [{ name: 'a/b' }, { name: 'a\u0007' }, { capability: 'short' }, { localPath: '/a' }]) {
    expect(remoteResourceCodec.safeParse({ ...file, ...wrong }).success).toBe(false);
  }
  const item = { itemId: 'i', turnId: 't', status: 'completed', type: 'command_execution', callId: 'c', exitCode: -1 };
  expect(remoteContentItemCodec.parse(item)).toEqual(item);
  const turn = { turnId: 't', status: 'running', itemsView: 'full', items: [item, { ...item, status: 'odd' }] };
  expect(() => remoteTurnCodec.parse(turn)).toThrow('$.items[1].status: protocol_version_unsupported');
  expect(() => remoteTurnCodec.parse({ ...turn, items: [], startedAt: '2026-01-01T00:00:00+02:00' })).toThrow(
    '$.startedAt',
  );
});
