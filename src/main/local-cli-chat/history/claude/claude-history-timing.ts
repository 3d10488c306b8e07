/** Which times of a stored session can be believed, and how long its turns took. */
import { isObject, type JsonObject, objectIn, wordsIn } from '../../../kit/json.ts';
import { type ClaudeTranscript, isMainChain, parentOf, timeOfRecord, uuidOf } from './claude-transcript.ts';

const UNTRUSTED_TIMESTAMP = '__varluneUntrustedHistoryTimestamp';
const DURATION_ASSISTANT = '__varluneDurationAssistantUuid';

/** The record was copied from another session, at a time that is not its own. */
export const isUntrustedHistoryTimestamp = (record: JsonObject): boolean => record[UNTRUSTED_TIMESTAMP] === true;

/** The answer that ended the turn of which this record tells the duration. */
export const durationAssistantUuid = (record: JsonObject): string | undefined => wordsIn(record[DURATION_ASSISTANT]);

export function annotateClaudeHistoryTiming(list: readonly unknown[], transcript: ClaudeTranscript): unknown[] {
  const isTitled = (record: JsonObject): boolean => record.type === 'custom-title' && uuidOf(record) !== undefined;
  const titlings = new Set(transcript.records.filter(isTitled).map(momentOf));
  const isUntrusted = (record: JsonObject): boolean => {
    const { sessionId, messageUuid, originalTimestampPreserved } = objectIn(record.forkedFrom);
    if (!wordsIn(sessionId) || !wordsIn(messageUuid) || originalTimestampPreserved === true) return false;
    const moment = momentOf(record);
    return originalTimestampPreserved === false || (moment !== undefined && titlings.has(moment));
  };
  return list.map((record) => {
    if (!isObject(record)) return record;
    if (record.type === 'system' && record.subtype === 'turn_duration') {
      const owner = turnDurationOwner(record, transcript);
      return owner ? { ...record, [DURATION_ASSISTANT]: owner } : record;
    }
    return isUntrusted(record) ? { ...record, [UNTRUSTED_TIMESTAMP]: true } : record;
  });
}

/** A fork gives its title and every copied record the same time. */
function momentOf(record: JsonObject): string | undefined {
  const sessionId = wordsIn(record.sessionId) ?? wordsIn(record.session_id);
  return sessionId && timeOfRecord(record) !== undefined ? `${sessionId}:${record.timestamp}` : undefined;
}

export function turnDurationOwner(duration: JsonObject, transcript: ClaudeTranscript): string | undefined {
  const met = new Set<string | undefined>();
  let record: JsonObject | undefined = duration;
  while (record && isMainChain(record) && !met.has(uuidOf(record))) {
    if (record.type === 'assistant') return uuidOf(record);
    if (record !== duration && !isBesideAnswer(record)) return undefined;
    met.add(uuidOf(record));
    record = transcript.find(parentOf(record));
  }
  return undefined;
}

/** What Claude Code writes between an answer and the end of its turn. */
const isBesideAnswer = (record: JsonObject): boolean =>
  isPlainAttachment(record) || (record.type === 'system' && record.subtype === 'stop_hook_summary');

export const isPlainAttachment = ({ type, attachment }: JsonObject): boolean =>
  type === 'attachment' && objectIn(attachment).type !== 'queued_command';
