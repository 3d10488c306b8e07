/*
 * Runs one HTTP server that plays several model services. The end of the path picks a Wire, which
 * reads the body into a Question; the answer to it is then refused, sent whole or streamed through
 * the same Wire. A server remembers only the script to play and how often each question has
 * failed. How far a conversation has come is read from each request as its step.
 */
import type { ServerResponse } from 'node:http';
import { delay } from '#app-shared/base/clock.ts';
import type { Faults } from '../kit/faults.ts';
import { jsonReply, type Reply } from '../kit/reply.ts';
import { type ReceivedRequest, startStandIn } from '../kit/stand-in-server.ts';
import { answerToAgent, friendlyAnswer } from './answers.ts';
import { chatCompletionsApi } from './chat-completions-api.ts';
import { type Answer, countTokens, type Question, type Wire } from './conversation.ts';
import { messagesApi } from './messages-api.ts';
import { responsesApi } from './responses-api.ts';
import { isScript, play } from './script.ts';

export interface Models {
  /** For Claude Code as it is, for Codex and others with "/v1". */
  url: string;
  /** What is played when the user types no script himself; without it he gets a friendly answer. */
  setScript(script?: string): void;
  requests: ReceivedRequest[];
  faults: Faults;
  setOnline(online: boolean): void;
  stop(): Promise<void>;
}

/**
 * Only for the list of models: a request that names another model is answered as well.
 */
const MODELS = ['claude-sonnet-5', 'claude-opus-5', 'claude-haiku-4-5', 'gpt-5.2', 'gpt-5.2-codex'];

/**
 * Keys are compared with the end of the path, so a prefix such as "/v1" makes no difference.
 */
const WIRES: Record<string, Wire> = {
  '/messages': messagesApi,
  '/responses': responsesApi,
  '/chat/completions': chatCompletionsApi,
};

/** Model services that answer by script. Any key is good, none is refused. */
export async function startModels({ port, script }: { port?: number; script?: string } = {}): Promise<Models> {
  let playedScript = script;
  // Counts refusals per question for as long as the server lives; a new script does not reset
  // them.
  const failures = new Map<string, number>();

  const answerTo = (question: Question): Answer => {
    // Through the model bridge a message that got no answer comes once more, in front of the next one.
    const newest = question.typed.split(/\n{2,}/).at(-1)!;
    // A script typed by the user goes before the one that was set, and its newest paragraph before
    // the whole text.
    const script = [newest, question.typed].find(isScript) ?? playedScript;
    // The agent's own requests come first, or a request for a title would be answered with the
    // script.
    return answerToAgent(question) ?? (script ? play(script, question) : friendlyAnswer(question));
  };

  const failureOf = ({ typed, step }: Question, { failure }: Answer): number | undefined => {
    // A retry repeats both step and text, so it finds its count again. With `times: 2` the first
    // two requests get the status and the third gets the answer.
    const key = `${step} ${typed}`;
    const failed = failures.get(key) ?? 0;
    if (!failure || failed >= failure.times) return undefined;
    failures.set(key, failed + 1);
    return failure.status;
  };

  const { origin, requests, faults, setOnline, stop } = await startStandIn({
    port,
    async answer(request, response) {
      const { method, path, headers, body } = request;
      // Answered before the check for a key, so a bare probe of the server needs none.
      if (method === 'HEAD') return jsonReply(200, {});
      const wire = Object.entries(WIRES).find(([end]) => path.endsWith(end))?.[1];
      // Errors take the form of the service asked; a path that fits none gets the Messages form. A
      // 429 also tells the client to retry after one second.
      const fail = (status: number, message: string): Reply =>
        jsonReply(status, (wire ?? messagesApi).failure(status, message), status === 429 ? { 'retry-after': '1' } : {});

      if (!headers['x-api-key'] && !headers.authorization) return fail(401, 'A key is missing.');
      if (path.endsWith('/models')) return jsonReply(200, modelList());
      // This path does not end in "/messages", so it has no Wire and must be handled before the
      // 404.
      if (path.endsWith('/messages/count_tokens')) return jsonReply(200, { input_tokens: countTokens(body) });
      if (!wire || method !== 'POST') return fail(404, 'Not found.');

      const question = wire.read(body);
      const answer = answerTo(question);
      const status = failureOf(question, answer);
      // A refusal is sent at once, without the wait of the answer.
      if (status) return fail(status, `Scripted failure ${status}`);
      if (answer.waitMs) await delay(answer.waitMs);
      if (!(body as { stream?: boolean }).stream) return jsonReply(200, wire.whole(question, answer));
      // The stream writes to the response itself, so there is no Reply to return.
      return stream(response, wire, question, answer);
    },
  });
  return { url: origin, setScript: (script) => void (playedScript = script), requests, faults, setOnline, stop };
}

/**
 * Each entry has the fields of both kinds of service, so one list does for all clients.
 */
const modelList = () => ({
  object: 'list',
  data: MODELS.map((id) => ({
    id,
    type: 'model',
    object: 'model',
    display_name: id,
    created_at: '2026-01-01T00:00:00Z',
    owned_by: 'stand-in',
  })),
  has_more: false,
});

const WORDS_BEFORE_BREAK = 3;

async function stream(response: ServerResponse, wire: Wire, question: Question, answer: Answer): Promise<void> {
  const { wordMs = 0, breaksOff } = answer;
  let words = 0;
  const send = ({ name, data }: { name?: string; data: unknown }): void => {
    // Strings go out as they are, which the end mark "[DONE]" relies on.
    const content = typeof data === 'string' ? data : JSON.stringify(data);
    response.write(`${name ? `event: ${name}\n` : ''}data: ${content}\n\n`);
  };

  response.writeHead(200, { 'content-type': 'text/event-stream' });
  for (const event of wire.events(question, answer)) {
    if (response.destroyed) return; // the agent was interrupted
    // Only events with a word are counted: three get through and the fourth is replaced by the
    // break. An answer of three words or fewer therefore ends normally.
    if (breaksOff && event.word && ++words > WORDS_BEFORE_BREAK) {
      // Drops the connection without the proper end of the response, unlike the error event below.
      if (breaksOff === 'connection') return void response.destroy();
      send(wire.breakOff(question));
      break;
    }
    send(event);
    // Events without a word follow each other without delay.
    if (event.word && wordMs) await delay(wordMs);
  }
  response.end();
}
