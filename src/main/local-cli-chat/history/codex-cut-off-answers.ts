import { createReadStream } from 'node:fs';
import { readAllLines } from '../../kit/lines.ts';
import { jsonIn, listIn, objectIn, textIn } from '../../kit/json.ts';

/**
 * What turns had said when they were cut off, by their ids. Codex does not count it among the turn's items: it stands in the
 * log behind the turn's end, where the program has put it.
 */
export async function readCutOffAnswers(path: string, start = 0): Promise<Map<string, string>> {
  const answers = new Map<string, string>();
  let turnId: string | undefined;
  await readAllLines(createReadStream(path, { start }), (line) => {
    if (!/"(?:task_started|turn_aborted|assistant)"/.test(line)) return;
    const { type, turn_id, role, content } = objectIn(objectIn(jsonIn(line)).payload);
    if (type === 'task_started') turnId = undefined;
    else if (type === 'turn_aborted') turnId = textIn(turn_id);
    else if (role === 'assistant' && turnId !== undefined) {
      answers.set(
        turnId,
        listIn(content)
          .map((part) => textIn(objectIn(part).text) ?? '')
          .join(''),
      );
    }
  });
  return answers;
}
