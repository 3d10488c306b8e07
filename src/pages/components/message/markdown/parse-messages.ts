/** What page and parse worker say to each other. */
import {
  booleanValue,
  defineCodec,
  integerValue,
  oneOf,
  record,
  textValue,
  variant,
  type Infer,
} from '#shared-types/codec.ts';
import { markdownBlocks, type MarkdownDocument } from './markdown-document.ts';

const text = textValue(Infinity);
const boolean = booleanValue();

export const parseRequestCodec = defineCodec(
  record({
    requestId: text,
    source: text,
    options: record({ breaks: boolean, allowHorizontalRules: boolean, streaming: boolean }),
  }),
);
export interface MarkdownParseRequest extends Infer<typeof parseRequestCodec> {}

export const parseReplyCodec = defineCodec(
  variant('status', {
    parsed: record({
      requestId: text,
      status: oneOf('parsed'),
      document: record({ source: text, blocks: markdownBlocks, stablePrefixLength: integerValue() }),
    }),
    error: record({ requestId: text, status: oneOf('error') }),
  }),
);
export type MarkdownParseReply =
  | { readonly requestId: string; readonly status: 'parsed'; readonly document: MarkdownDocument }
  | { readonly requestId: string; readonly status: 'error' };
