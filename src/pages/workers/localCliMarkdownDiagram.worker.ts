/*
 * Worker that renders mermaid source to svg and replies under the same requestId. What mermaid
 * refuses is answered with an error, whereas a message that does not fit the codec gets no reply.
 */
import mermaid from 'mermaid';
import {
  diagramRequestCodec,
  type DiagramReply,
  type DiagramRequest,
} from '#pages/components/message/markdown/diagram-messages.ts';

// Runs before the first message is handled. Diagrams are drawn on request only, and the fixed seed
// lets generated ids come out alike from run to run.
mermaid.initialize({
  startOnLoad: false,
  securityLevel: 'strict',
  deterministicIds: true,
  deterministicIDSeed: 'varlune-local-cli',
});

addEventListener('message', async ({ data }: MessageEvent<unknown>) => {
  const request = diagramRequestCodec.safeParse(data);
  if (request.success) postMessage(await replyTo(request.data));
});

async function replyTo({ requestId, diagramId, source }: DiagramRequest): Promise<DiagramReply> {
  try {
    const { svg } = await mermaid.render(diagramId, source);
    return { requestId, status: 'rendered', svg };
  } catch {
    return { requestId, status: 'error' };
  }
}
