/*
 * Runs NativeInputMapper against a stubbed registry and file loader, and checks the exact blocks
 * that each agent gets. Most cases go through contentOf, which builds a request, maps it and
 * reduces the envelope to its content or its error code. The last test covers the way back: the
 * helpers of attachment-texts find paths again in stored text. No file on disk is read.
 */
import { expect, test } from 'vitest';
import { errorResult, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import { parseAttachmentReference, splitAttachmentMarkers, splitAttachmentReferences } from './attachment-texts.ts';
import { type InputResources, NativeInputMapper, type NativeInputRequest } from './native-input-mapper.ts';

const text = (value: string): MessagePart => ({ type: 'text', text: value });
const resource = (resourceId: string): MessagePart => ({
  type: 'resource',
  resource: { resourceId, kind: 'file', name: resourceId, preview: 'none', availability: 'available' },
});

/**
 * Answers with one entry per id in the order asked, as the mapper demands. Kind and MIME type
 * follow from the ending; a .txt gets kind file but image/png, which does no harm because the
 * mapper looks at the kind before it treats anything as an image.
 */
const resources: InputResources<number> = {
  resolveForInput: async ({ resourceIds }) =>
    succeeded(
      resourceIds.map((resourceId) => ({
        resourceId,
        canonicalPath: `/files/${resourceId}`,
        name: resourceId,
        kind: resourceId.endsWith('.png') ? 'image' : 'file',
        mimeType: resourceId.endsWith('.pdf') ? 'application/pdf' : 'image/png',
        sizeBytes: 2,
      })),
    ),
};
/**
 * A path with "gone" in it fails as a missing file would. Any other holds the two bytes of "hi",
 * which are aGk= in base64.
 */
const loadFile = async (path: string): Promise<Uint8Array> => {
  if (path.includes('gone')) throw new Error('ENOENT');
  return Buffer.from('hi');
};
const mapper = new NativeInputMapper({ resources, loadFile });
/**
 * The overrides are spread last, so a test can switch vendorType to codex; the session keeps its
 * Claude Code values, since the mapper only passes it on.
 */
const request = (parts: MessagePart[], more: Partial<NativeInputRequest<number>> = {}): NativeInputRequest<number> => ({
  vendorType: 'claude_code',
  session: { vendorType: 'claude_code', nativeSessionId: 's' },
  operationId: 'o',
  owner: 1,
  parts,
  ...more,
});
const contentOf = async (parts: MessagePart[], more?: Partial<NativeInputRequest<number>>) => {
  const result = await mapper.map(request(parts, more));
  return result.ok ? result.data.content : result.error.code;
};

/**
 * The empty text at the end must vanish from both results, and the space in "b c.txt" forces
 * quotes around its reference.
 */
const message = [text('Look'), resource('a.png'), resource('b c.txt'), text('')];

test('a message in the form of each agent', async () => {
  expect(await contentOf(message)).toEqual([
    { type: 'text', text: 'Look' },
    { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'aGk=' } },
    { type: 'text', text: '@"/files/b c.txt"' },
  ]);
  expect(await contentOf(message, { vendorType: 'codex' })).toEqual([
    { type: 'text', text: 'Look', text_elements: [] },
    { type: 'localImage', path: '/files/a.png' },
    {
      type: 'text',
      text: 'Use the local file at this absolute path as an attachment: "/files/b c.txt"',
      text_elements: [],
    },
  ]);
});

test('a skill takes the place of what was typed, never of an attachment', async () => {
  const parts = [resource('b.txt'), text('/my-skill now')];
  // The typed text at index 1 becomes "/plugin:my-skill now". As it is a command, the reference to
  // b.txt is joined below it in the same block, although the file came first in the message.
  expect(await contentOf(parts, { claudeSkill: { name: 'plugin:my-skill', argumentsText: 'now' } })).toEqual([
    { type: 'text', text: '/plugin:my-skill now\n@/files/b.txt' },
  ]);
  // Empty arguments add no trailing space: the text is "$pdf". The skill item with its path
  // follows after all other content.
  const codexSkill = { name: 'pdf', path: '/skills/pdf', argumentsText: '' };
  expect(await contentOf([text('/pdf')], { vendorType: 'codex', codexSkill })).toEqual([
    { type: 'text', text: '$pdf', text_elements: [] },
    { type: 'skill', name: 'pdf', path: '/skills/pdf' },
  ]);
  // With no text among the parts there is no typed command to replace, and the mapper refuses
  // rather than overwrite the picture.
  expect(await contentOf([resource('a.png')], { claudeSkill: { name: 'x' } })).toBe('native_input_resolution_mismatch');
});

test.each([
  [
    ['Look', 'b.txt', 'a.png', 'c d.txt'],
    ['Look', 'image', '@/files/b.txt\n@"/files/c d.txt"'],
  ],
  [
    ['See @notes.md', 'a.png'],
    ['image', 'See @notes.md'],
  ],
  [
    ['Look', 'b.pdf'],
    ['@/files/b.pdf', 'Look'],
  ],
  [
    ['/review it', 'b.pdf', 'a.png', 'c.txt'],
    ['@/files/b.pdf', 'image', '/review it\n@/files/c.txt'],
  ],
  [
    ['/home/ann is full', 'b.txt'],
    ['/home/ann is full', '@/files/b.txt'],
  ],
])('what Claude Code has to look into stands last: %j', async ([words, ...files], blocks) => {
  const content = await contentOf([text(words!), ...files.map(resource)]);
  // Image blocks have no text, so their type stands in for them in the expected rows.
  expect((content as { type: string; text?: string }[]).map((block) => block.text ?? block.type)).toEqual(blocks);
});

test('nothing is sent when a file cannot be read, or another one came back', async () => {
  expect(await contentOf([text('x'), resource('gone.png')])).toBe('local_resource_missing');
  // No loadFile is given because both answers end the mapping before a file would be read. An
  // empty list fails the length check; a refusal comes back as the same object.
  const map = (answer: InputResources<number>['resolveForInput']) =>
    new NativeInputMapper({ resources: { resolveForInput: answer } }).map(request(message));
  expect(await map(async () => succeeded([]))).toEqual(errorResult('native_input_resolution_mismatch'));
  const denied = errorResult('local_resource_denied', undefined, 'permission');
  expect(await map(async () => denied)).toBe(denied);
});

test('attachments are found again in what the agents have stored', () => {
  // Once the escapes of this literal are resolved, the marker still holds doubled backslashes and
  // escaped quotes, which the split has to undo.
  const marked = 'See Use the local file at this absolute path as an attachment: "C:\\\\a \\"b\\".txt", please';
  expect(splitAttachmentMarkers(marked)).toEqual([
    { type: 'text', text: 'See ' },
    { type: 'file', path: 'C:\\a "b".txt' },
    { type: 'text', text: ', please' },
  ]);
  // An escaped slash, missing quotes or an empty text yield one unchanged text part, so nothing
  // that was stored gets lost.
  const foreign = 'Use the local file at this absolute path as an attachment: "\\/a"';
  for (const same of [foreign, foreign.replaceAll('"', ''), '']) {
    expect(splitAttachmentMarkers(same)).toEqual([{ type: 'text', text: same }]);
  }
  expect(['@/a b', '@"/a b"', '@\\\\host\\a', '@a', '@', '@/a\nb'].map(parseAttachmentReference)).toEqual([
    '/a b',
    '/a b',
    '\\\\host\\a',
    undefined,
    undefined,
    undefined,
  ]);
  expect(splitAttachmentReferences('/review it\n@/a\n@"/b c"')).toEqual({ text: '/review it', paths: ['/a', '/b c'] });
  // Lines that look like references stay in the text here, since neither first line calls a
  // command as "/review it" does.
  for (const text of ['Pasted\n@/a', '/home/ann is full\n@/a'])
    expect(splitAttachmentReferences(text)).toEqual({ text, paths: [] });
});
