/** What page and diagram worker say to each other. */
import { defineCodec, oneOf, record, textValue, variant, type Infer } from '#shared-types/codec.ts';

const text = textValue(Infinity);

export const diagramRequestCodec = defineCodec(record({ requestId: text, diagramId: text, source: text }));
export interface DiagramRequest extends Infer<typeof diagramRequestCodec> {}

export const diagramReplyCodec = defineCodec(
  variant('status', {
    rendered: record({ requestId: text, status: oneOf('rendered'), svg: text }),
    error: record({ requestId: text, status: oneOf('error') }),
  }),
);
export type DiagramReply = Infer<typeof diagramReplyCodec>;
