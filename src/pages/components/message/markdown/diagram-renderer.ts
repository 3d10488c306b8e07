import { boundedWait } from '#app-shared/base/clock.ts';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { createWorkerLine } from '#pages/kit/worker-line.ts';
import { diagramReplyCodec, type DiagramRequest } from './diagram-messages.ts';

/** A few lines can ask for a layout that never ends. */
const LONGEST_DRAWING = 15_000;
/** The picture is laid out on the page: thousands of nodes would hold it up, and nobody could read them. */
const LONGEST_PICTURE = 500_000;

const queue = new SerialQueue();
let current = Promise.withResolvers<string>();
let requestCount = 0;

const worker = createWorkerLine<DiagramRequest>({
  create: () =>
    new Worker(new URL('../../../workers/localCliMarkdownDiagram.worker.ts', import.meta.url), { type: 'module' }),
  onMessage(message) {
    const reply = diagramReplyCodec.adopt(message);
    const svg = reply.success && reply.data.status === 'rendered' ? reply.data.svg : undefined;
    if (svg !== undefined && svg.length <= LONGEST_PICTURE) current.resolve(svg);
    else current.reject(new Error('the diagram cannot be drawn'));
  },
  onFailure: (reason) => current.reject(new Error(reason)),
});

/** The diagram as the text of an SVG. Drawn one by one, away from the page; the renderer is loaded with the first. */
export const renderDiagram = (diagramId: string, source: string): Promise<string> =>
  queue.run(() => {
    current = Promise.withResolvers();
    worker.post({ requestId: `markdown-diagram-${++requestCount}`, diagramId, source });
    return boundedWait(current.promise, LONGEST_DRAWING, { onLate: worker.stop });
  });
