/*
 * Streams a thread's log once and gathers file paths from the user's messages, both those written
 * as markers inside text and those that content parts carry themselves, in log order and with
 * duplicates kept.
 */
import { createReadStream } from 'node:fs';
import { isText, jsonIn, listIn, objectIn } from '../../../kit/json.ts';
import { readAllLines } from '../../../kit/lines.ts';
import { splitAttachmentMarkers } from '../../adapters/unified/attachment-texts.ts';

/** The paths of the files that the user's messages in the log of a thread name. */
export async function findCodexAttachments(rolloutPath: string): Promise<string[]> {
  const paths: string[] = [];
  await readAllLines(createReadStream(rolloutPath), (line) => {
    // Tests only the head of a line, so that long lines of other kinds are dropped without being
    // parsed.
    if (!line.slice(0, 500).includes('"item":{"type":"UserMessage"')) return;
    const { item } = objectIn(objectIn(jsonIn(line)).payload);
    for (const { path, text } of listIn(objectIn(item).content).map(objectIn)) {
      const segments = isText(text) ? splitAttachmentMarkers(text) : [];
      for (const segment of segments) if (segment.type === 'file') paths.push(segment.path);
      if (isText(path)) paths.push(path);
    }
  });
  return paths;
}
