import { crc32, deflateSync } from 'node:zlib';

export interface Tool {
  description: string;
  /** The one argument, a text. */
  input: string;
  answer(argument: string): { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string };
}

const list = (...lines: string[]) => ({ type: 'text', text: lines.join('\n') }) as const;

/** What the service offers to the agents of everybody. */
export const connectors = [
  {
    id: 'tikhub:reddit',
    provider: 'tikhub',
    connectorKey: 'reddit',
    name: 'Reddit',
    description: 'Posts and comments by subreddit, author or keyword.',
    category: 'data',
    tools: {
      search_posts: {
        description: 'Public posts about a subject, the most popular ones first',
        input: 'query',
        answer: (query) => list(`1. What I wish I had known about ${query} (2,104 points)`, `2. ${query}, one year on`),
      },
      read_comments: {
        description: 'The public comments on a post',
        input: 'post',
        answer: (post) => list(`On "${post}":`, 'ann: This helped me a lot.', 'bob: Works for me too.'),
      },
    },
  },
  {
    id: 'tikhub:youtube',
    provider: 'tikhub',
    connectorKey: 'youtube',
    name: 'YouTube',
    description: 'Video details, channels, captions and comments.',
    category: 'data',
    tools: {
      search_videos: {
        description: 'Videos about a subject',
        input: 'query',
        answer: (query) => list(`1. ${query} in ten minutes (9:58)`, `2. The history of ${query} (42:10)`),
      },
      read_captions: {
        description: 'What is said in a video',
        input: 'video',
        answer: (video) => list(`0:00 Welcome to "${video}".`, '0:04 Let us begin with the basics.'),
      },
      read_channel: {
        description: 'What a channel is about, and its newest videos',
        input: 'channel',
        answer: (channel) => list(`${channel}: 12,400 followers`, 'Newest video: Ask me anything'),
      },
    },
  },
  {
    id: 'varlune:gptimage',
    provider: 'varlune',
    connectorKey: 'gptimage',
    name: 'GPT Image',
    description: 'Draws pictures from a description.',
    category: 'image',
    tools: {
      // By this name it is known that the picture belongs to the answer.
      generate_image: {
        description: 'Draws a picture of what the prompt describes',
        input: 'prompt',
        answer: (prompt) => ({ type: 'image', data: drawSky(prompt.length).toString('base64'), mimeType: 'image/png' }),
      },
    },
  },
] as const satisfies readonly {
  id: string;
  provider: string;
  connectorKey: string;
  name: string;
  description: string;
  category: 'data' | 'image';
  tools: Record<string, Tool>;
}[];

const SIZE = 256;

/** A picture that needs no painter: an evening sky, a little different for each prompt. */
function drawSky(seed: number): Buffer {
  const rows = Array.from({ length: SIZE }, (_, y) => {
    const color = [(y + seed) % 256, 90 + (y >> 2), 200 - (y >> 1)];
    return Buffer.from([0, ...Array.from({ length: SIZE }, () => color).flat()]);
  });
  const header = Buffer.alloc(13);
  header.writeUInt32BE(SIZE, 0);
  header.writeUInt32BE(SIZE, 4);
  header.set([8, 2], 8);
  const signature = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
  return Buffer.concat([
    signature,
    pngChunk('IHDR', header),
    pngChunk('IDAT', deflateSync(Buffer.concat(rows))),
    pngChunk('IEND', Buffer.alloc(0)),
  ]);
}

function pngChunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type), data]);
  const numbers = Buffer.alloc(8);
  numbers.writeUInt32BE(data.length, 0);
  numbers.writeUInt32BE(crc32(content), 4);
  return Buffer.concat([numbers.subarray(0, 4), content, numbers.subarray(4)]);
}
