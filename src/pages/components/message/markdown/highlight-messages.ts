/** What page and highlight worker say to each other. */
import { defineCodec, exactly, listOf, oneOf, record, textValue, variant, type Infer } from '#shared-types/codec.ts';
import { highlightLanguages } from './highlight-languages.ts';

const text = textValue(Infinity);

export const highlightRoles = [
  'text',
  'comment',
  'keyword',
  'string',
  'number',
  'function',
  'type',
  'constant',
  'parameter',
  'punctuation',
  'operator',
  'link',
] as const;
export type HighlightRole = (typeof highlightRoles)[number];

export const highlightRequestCodec = defineCodec(
  record({
    requestId: text,
    language: oneOf(...highlightLanguages),
    source: text,
    themeContractVersion: exactly(1, 'unknown version'),
  }),
);
export interface HighlightRequest extends Infer<typeof highlightRequestCodec> {}

const highlightToken = record({ role: oneOf(...highlightRoles), text });
export interface HighlightToken extends Infer<typeof highlightToken> {}
export type HighlightLines = readonly (readonly HighlightToken[])[];

export const highlightReplyCodec = defineCodec(
  variant('status', {
    highlighted: record({
      requestId: text,
      status: oneOf('highlighted'),
      lines: listOf(listOf(highlightToken, Infinity), Infinity),
    }),
    plain: record({ requestId: text, status: oneOf('plain') }),
    error: record({ requestId: text, status: oneOf('error') }),
  }),
);
export type HighlightReply = Infer<typeof highlightReplyCodec>;

/** Whether the lines are the source and nothing else. */
export const rebuildsSource = (lines: HighlightLines, source: string): boolean =>
  lines.map((line) => line.map((token) => token.text).join('')).join('\n') === source;
