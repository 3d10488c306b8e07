/*
 * Puts a bridge between an invented provider and a client, on ports of this computer, and checks
 * what passes each way: streamed words, back pressure, refusals, broken answers and small
 * requests. A test hands its provider's behaviour to the start helper and gets back a function
 * that sends the recorded request through the bridge. The servers share one list, which is emptied
 * after each test. The last test runs the program itself as a process.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { text as readText } from 'node:stream/consumers';
import { afterEach, expect, test, vi } from 'vitest';
import recorded from './fixtures/claude-code-request.json' with { type: 'json' };
import { createBridge } from './server.ts';

const KEY = 'sk-very-secret';
const SECRET = 'the-secret';
const servers: Server[] = [];

// Closing a server only stops new connections, and some tests leave a stream open, so those are
// cut as well. Emptying the list keeps the next test from closing the same servers again.
afterEach(() => {
  for (const server of servers.splice(0)) {
    server.close();
    server.closeAllConnections();
  }
});

async function listen(server: Server): Promise<string> {
  // Port 0 lets the system choose a free one, which is known only after the server listens.
  servers.push(server.listen(0, '127.0.0.1'));
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

interface Asked {
  path?: string;
  headers: IncomingMessage['headers'];
  body: Record<string, unknown>;
}

/** A bridge with a provider behind it that answers as the test says. */
async function start(answer: (response: ServerResponse, asked: Asked) => void, protocol = 'openai_chat_completions') {
  const provider = createServer((incoming, response) => {
    // The body is read to its end before the test answers. A request for the models has none and
    // counts as an empty object.
    void readText(incoming).then((body) =>
      answer(response, {
        path: incoming.url,
        headers: incoming.headers,
        body: JSON.parse(body || '{}') as Asked['body'],
      }),
    );
  });
  // The provider has to listen first, because its address travels in the headers of each request;
  // the bridge itself is given only the secret and the log.
  const endpoint = `${await listen(provider)}/v1/chat/completions`;
  const log: string[] = [];
  const origin = await listen(createBridge({ secret: SECRET, log: (line) => log.push(line) }));
  const headers = {
    'x-api-key': KEY,
    'x-varlune-bridge-secret': SECRET,
    'x-varlune-upstream-endpoint': endpoint,
    'x-varlune-upstream-protocol': protocol,
    'x-varlune-local-session-id': 'session-1',
  };
  // Later headers win, so a test can replace one of the usual ones by giving the same name in
  // lower case.
  const ask = (body: object = recorded, more: Record<string, string> = {}) =>
    fetch(`${origin}/v1/messages?beta=true`, {
      method: 'POST',
      headers: { ...headers, ...more },
      body: JSON.stringify(body),
    });
  return { origin, headers, ask, log };
}

const eventStream = (response: ServerResponse): void =>
  void response.writeHead(200, { 'content-type': 'text/event-stream' });
/**
 * One event of a chat completion stream; the blank line ends it.
 */
const say = (response: ServerResponse, content: string): void =>
  void response.write(`data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`);
const refuse = (response: ServerResponse, status: number, message: string, headers = {}): void =>
  void response
    .writeHead(status, { 'content-type': 'application/json', ...headers })
    .end(JSON.stringify({ error: { message } }));

test('words reach the agent while the provider is still writing, and the provider hears when the agent leaves', async () => {
  let left: (() => void) | undefined;
  const hasLeft = new Promise<void>((resolve) => (left = resolve));
  // The provider never ends this answer, so a bridge that waited for the whole of it would deliver
  // nothing.
  const { ask } = await start((response) => {
    eventStream(response);
    say(response, 'first');
    response.once('close', () => left?.());
  });
  const reader = (await ask()).body!.pipeThrough(new TextDecoderStream()).getReader();
  let seen = '';
  // A read may bring only part of an event, so the pieces are gathered until the word is there.
  while (!seen.includes('first')) seen += (await reader.read()).value ?? '';
  expect(seen).toContain('event: message_start');
  await reader.cancel();
  // Resolves only when the provider's own connection closes, which shows that leaving is passed
  // on.
  await hasLeft;
});

test('a slow agent slows the provider down', async () => {
  let written = 0;
  const { origin, headers } = await start((response) => {
    eventStream(response);
    // 500 blocks of 64 KiB make about 31 MiB, meant to be more than the buffers on the way can
    // hold.
    const block = 'x'.repeat(64 * 1024);
    const more = (): void => {
      // Stops as soon as the response asks for a pause and goes on with its drain event, so the
      // count shows how far the provider got.
      while (written < 500 && !response.writableNeedDrain) {
        say(response, block);
        written += 1;
      }
    };
    response.on('drain', more);
    more();
  });
  const asked = request(`${origin}/v1/messages`, { method: 'POST', headers }).end(JSON.stringify(recorded));
  const [response] = (await once(asked, 'response')) as [IncomingMessage];
  response.pause();
  // Waits until two looks 150 ms apart find the same count, which means that the provider has
  // stalled. Starting from -1 makes sure of at least one wait.
  for (let before = -1; before !== written;) {
    before = written;
    await new Promise((resolve) => setTimeout(resolve, 150));
  }
  expect(written).toBeLessThan(500);
  response.resume();
  // Once the agent reads again the rest has to come, so the stall was back pressure and not a
  // connection that hung.
  await vi.waitFor(() => expect(written).toBe(500));
  // The provider never ends its answer, so the request has to be dropped from here.
  asked.destroy();
});

test('a refusal keeps status, waiting time and message, with the mark of the host and without the key', async () => {
  // The message holds a line break, quotes and the key, to show that the first two survive while
  // the key does not.
  const { ask, log } = await start((response) =>
    refuse(response, 429, `Too many requests\nfor "${KEY}"`, { 'retry-after': '7' }),
  );
  const response = await ask();
  expect(response.status).toBe(429);
  expect(response.headers.get('retry-after')).toBe('7');
  const { error } = (await response.json()) as { error: { type: string; message: string } };
  // The details are JSON, which writes the line break as an escape and so keeps them on one line
  // after the mark.
  expect(error).toEqual({
    type: 'rate_limit_error',
    message: `varlune_bridge:rate_limit_exceeded: ${JSON.stringify({ upstream_message: 'Too many requests\nfor "[redacted]"' })}\n`,
  });
  // Matching a list also checks its length: one request leaves one line in the log.
  expect(log.map((line) => JSON.parse(line) as object)).toMatchObject([{ status: 429, sessionId: 'session-1' }]);
  expect(log.join()).not.toContain(KEY);
});

// The columns are the provider's status and words, then the status and the first words that the
// agent gets.
test.each([
  ['a key that is refused', 401, 'Incorrect key', 401, 'varlune_bridge:upstream_authentication_failed'],
  ['an empty account', 402, 'Insufficient Balance', 402, 'varlune_bridge:upstream_billing_error'],
  ['a model that is missing', 404, 'No such model', 404, 'varlune_bridge:upstream_model_unavailable'],
  ['an overloaded provider', 503, 'Overloaded', 503, 'varlune_bridge:upstream_service_unavailable'],
  // The first words make Claude Code compact the conversation.
  ['a full context', 400, 'maximum context length is 8192 tokens', 400, 'prompt is too long: context length exceeded.'],
])('%s', async (_name, status, said, expected, start_) => {
  const { ask } = await start((response) => refuse(response, status, said));
  const response = await ask();
  expect(response.status).toBe(expected);
  const { error } = (await response.json()) as { error: { message: string } };
  expect(error.message.startsWith(start_)).toBe(true);
  expect(error.message).toContain(said);
});

test('a connection that breaks in the middle of an answer ends it as a failure', async () => {
  const { ask } = await start((response) => {
    eventStream(response);
    say(response, 'half');
    // The short wait lets the first words through. By then status 200 has been sent, so the
    // failure can be told only inside the stream.
    setTimeout(() => response.destroy(), 20);
  });
  const answer = await (await ask()).text();
  expect(answer).toContain('half');
  // Blank lines part the events. The error has to be the last one, so that half an answer is not
  // closed like a whole one.
  expect(answer.trimEnd().split('\n\n').at(-1)).toMatch(/^event: error\n.*varlune_bridge:bridge_upstream_unavailable/);
});

test('a failure in the middle of an answer keeps its kind and loses the key', async () => {
  const error = { code: 'rate_limit_exceeded', message: `Too much for ${KEY}` };
  // The provider reports this failure under status 200, so it has to be recognised by the content
  // of the event.
  const { ask } = await start((response) =>
    response.writeHead(200, { 'content-type': 'text/event-stream' }).end(`data: ${JSON.stringify({ error })}\n\n`),
  );
  expect(await (await ask()).text()).toMatch(/varlune_bridge:rate_limit_exceeded: .*Too much for \[redacted\]/);
});

test('what a provider does not take is left out, and stays out', async () => {
  const asked: string[][] = [];
  const { ask } = await start((response, { body }) => {
    // Notes which of the three names each attempt carried; the order of the attempts is compared
    // at the end.
    asked.push(['max_tokens', 'max_completion_tokens', 'reasoning_effort'].filter((name) => name in body));
    if ('max_tokens' in body) {
      return refuse(
        response,
        400,
        "'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.",
      );
    }
    if (body['reasoning_effort']) return refuse(response, 400, 'Unrecognized request argument: reasoning_effort');
    eventStream(response);
    response.end('data: [DONE]\n\n');
  });
  expect((await ask()).status).toBe(200);
  expect((await ask()).status).toBe(200);
  // The first request takes three attempts: one name is replaced, then another is dropped, then
  // the provider accepts. The second request takes one, so what was learned outlasts a request.
  expect(asked).toEqual([
    ['max_tokens', 'reasoning_effort'],
    ['max_completion_tokens', 'reasoning_effort'],
    ['max_completion_tokens'],
    ['max_completion_tokens'],
  ]);
});

test('a request without a usable route, from a page in a browser, or from another user, goes nowhere', async () => {
  // Reaching the provider at all is a failure here. Each request below differs from a valid one in
  // a single header, so that header is what gets it refused.
  const { ask } = await start(() => expect.unreachable());
  const codeOf = async (response: Response) => JSON.stringify(await response.json());
  expect(await codeOf(await ask(recorded, { 'x-varlune-upstream-endpoint': 'file:///etc/passwd' }))).toContain(
    'bridge_route_invalid',
  );
  expect(await codeOf(await ask(recorded, { 'x-varlune-upstream-protocol': 'other' }))).toContain(
    'bridge_route_invalid',
  );
  // Browsers send an origin with such a request. It is answered with 404 even though the secret is
  // right, while a wrong secret gets 401.
  expect((await ask(recorded, { origin: 'https://page.example' })).status).toBe(404);
  expect((await ask(recorded, { 'x-varlune-bridge-secret': '' })).status).toBe(401);
});

test('the small requests of the agent: greeting, models, tokens', async () => {
  const { origin, headers } = await start((response, { path, headers: sent }) => {
    // The agent sends its key as x-api-key, and the provider has to receive it as a bearer token.
    expect(sent.authorization).toBe(`Bearer ${KEY}`);
    // Only the path beside the chat endpoint lists a model, so the model below shows that the
    // bridge derived that path.
    response.end(JSON.stringify({ data: path === '/v1/models' ? [{ id: 'gpt-5-mini', created: 1 }] : [] }));
  });
  // The greeting carries no headers of the bridge, so it has to work without the secret.
  expect((await fetch(`${origin}/api/hello`, { method: 'HEAD' })).status).toBe(200);
  const models = await fetch(`${origin}/v1/models`, { headers });
  expect(await models.json()).toMatchObject({ data: [{ type: 'model', id: 'gpt-5-mini' }], has_more: false });
  // At four characters a token this data would count as 250,000 tokens. The bounds below hold only
  // if a picture is not counted by its length.
  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'A'.repeat(1_000_000) } };
  const body = JSON.stringify({ ...recorded, messages: [{ role: 'user', content: [picture] }] });
  const counted = await fetch(`${origin}/v1/messages/count_tokens?beta=true`, { method: 'POST', headers, body });
  const { input_tokens } = (await counted.json()) as { input_tokens: number };
  expect(input_tokens).toBeGreaterThan(1_600);
  expect(input_tokens).toBeLessThan(3_000);
});

test('the program says once where it listens, and ends with the host', async () => {
  const main = fileURLToPath(new URL('main.ts', import.meta.url));
  const env = { ...process.env, VARLUNE_MODEL_BRIDGE_SECRET: SECRET };
  // With port 0 the line on standard output is the only way to learn where the program listens.
  const program = spawn(process.execPath, [main, '--host', '127.0.0.1', '--port', '0'], { env });
  const [line] = (await once(program.stdout.setEncoding('utf8'), 'data')) as [string];
  const ready = JSON.parse(line) as { port: number };
  expect(ready).toEqual({
    type: 'ready',
    schemaVersion: 1,
    host: '127.0.0.1',
    port: expect.any(Number) as number,
    protocolVersion: 1,
  });
  expect((await fetch(`http://127.0.0.1:${ready.port}/api/hello`, { method: 'HEAD' })).status).toBe(200);
  // Nothing kills the program, so it has to take the end of its input as the end of its host.
  program.stdin.end();
  await once(program, 'exit');
});
