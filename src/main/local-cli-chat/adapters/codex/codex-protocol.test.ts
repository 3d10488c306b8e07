import { PassThrough } from 'node:stream';
import { describe, expect, it } from 'vitest';
import { settled } from '#app-shared/base/manual-clock.ts';
import type { InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import { interactionRequest } from '#shared-types/local-cli-chat/messages.ts';
import { resultWithoutUser, toCodexInteraction } from './codex-interactions.ts';
import { CodexJsonRpcConnection, type CodexNotification } from './json-rpc-connection.ts';
import { buildCodexProcessConfig } from './process-config.ts';

describe('command line and environment', () => {
  const input = {
    runtimeInstanceId: 'runtime',
    codexHome: '/home',
    credential: {
      vendorType: 'codex',
      baseUrl: 'http://127.0.0.1/v1',
      apiKey: 'secret',
      model: 'm "1"',
      wireApi: 'responses',
    },
    maximumContextWindowTokens: 200_000,
    inheritedEnv: { PATH: '/bin', VARLUNE_CODEX_CREDENTIAL_OTHER: 'of another session' },
  } as const;

  it('points Codex to the provider and keeps the key out of the arguments', () => {
    const { args, env } = buildCodexProcessConfig(input);
    const [keyVariable] = Object.keys(env).filter((name) => env[name] === 'secret');
    expect(keyVariable).toMatch(/^VARLUNE_CODEX_CREDENTIAL_[0-9A-F]{64}$/);
    expect(env).toEqual({ PATH: '/bin', CODEX_HOME: '/home', [keyVariable!]: 'secret' });
    expect(args.slice(0, 3)).toEqual(['app-server', '--listen', 'stdio://']);
    expect(args.filter((arg) => arg.includes('='))).toEqual([
      'sandbox_mode="danger-full-access"',
      'tools.update_plan.enabled=true',
      'model="m \\"1\\""',
      'model_provider="varlune_runtime"',
      'model_context_window=200000',
      'model_providers.varlune_runtime.name="Varlune Runtime"',
      'model_providers.varlune_runtime.base_url="http://127.0.0.1/v1"',
      `model_providers.varlune_runtime.env_key="${keyVariable}"`,
      'model_providers.varlune_runtime.wire_api="responses"',
      'model_providers.varlune_runtime.requires_openai_auth=false',
      `shell_environment_policy.set.${keyVariable}=""`,
      'features.shell_snapshot=false',
    ]);
  });

  it.each([
    [{ runtimeInstanceId: 'x'.repeat(257) }, 'invalid runtime instance identifier'],
    [{ credential: { ...input.credential, baseUrl: 'https://me:secret@host' } }, 'invalid Codex provider URL'],
    [{ credential: { ...input.credential, baseUrl: 'file:///etc' } }, 'invalid Codex provider URL'],
    [{ maximumContextWindowTokens: 1.5 }, 'invalid Codex context window'],
  ])('refuses %o', (change, message) => {
    expect(() => buildCodexProcessConfig({ ...input, ...change })).toThrow(message);
  });
});

describe('connection', () => {
  function connect() {
    const [stdin, stdout] = [new PassThrough(), new PassThrough()];
    const notifications: CodexNotification[] = [];
    const connection = new CodexJsonRpcConnection(
      { stdin, stdout },
      {
        onNotification: (notification) => notifications.push(notification),
        onRequest: ({ method, params }) => (method === 'known' ? Promise.resolve(params) : undefined),
      },
    );
    const hear = (...lines: string[]) => void stdout.write(lines.map((line) => `${line}\n`).join(''));
    const written = async () => {
      await settled();
      return String(stdin.read() ?? '')
        .split('\n')
        .filter(Boolean);
    };
    return { connection, notifications, hear, written };
  }

  it('gives each answer to its question, and every error as a failure', async () => {
    const { connection, hear, written } = connect();
    const answers = Promise.allSettled([
      connection.request('a', { b: 1 }),
      connection.request('c'),
      connection.request('d'),
    ]);
    expect(await written()).toEqual([
      '{"method":"a","id":1,"params":{"b":1}}',
      '{"method":"c","id":2}',
      '{"method":"d","id":3}',
    ]);
    hear(
      '{"id":"1","result":0}',
      'no JSON',
      '[]',
      '',
      '{"id":3,"error":{"message":"no"}}',
      '{"id":1,"result":"\u2028"}',
    );
    connection.close(new Error('closed'));
    await settled();
    expect(await answers).toMatchObject([
      { value: '\u2028' },
      { reason: { message: 'closed' } },
      { reason: { name: 'CodexJsonRpcError', message: 'no' } },
    ]);
    await expect(connection.request('e')).rejects.toThrow('closed');
  });

  it('answers what Codex asks', async () => {
    const { notifications, hear, written } = connect();
    hear('{"method":"known","id":0,"params":{"a":1}}', '{"method":"other","id":"x"}', '{"method":"news","id":null}');
    expect((await written()).sort()).toEqual([
      '{"id":"x","error":{"code":-32601,"message":"Unsupported server request: other"}}',
      '{"id":0,"result":{"a":1}}',
    ]);
    expect(notifications).toEqual([{ method: 'news', params: {} }]);
  });
});

describe('prompts', () => {
  const ask = (method: string, params: object) =>
    toCodexInteraction({ method, id: 0, params: { threadId: 't', turnId: 'u', ...params } });
  const allow = (decision: 'allow_once' | 'allow_session' | 'deny') => ({ kind: 'permission', decision }) as const;
  const question = { id: 'x'.repeat(600), question: 'Which?', options: [{ label: 'Red' }] };
  const twice = [question, { ...question, id: 'y' }];
  const answers = ['question-1', 'question-2'].map((questionId, index) => ({ questionId, values: [`${index}`] }));

  it.each<[string, object, InteractionResponse, object]>([
    [
      'item/commandExecution/requestApproval',
      { command: 'ls' },
      allow('allow_session'),
      { decision: 'acceptForSession' },
    ],
    ['item/fileChange/requestApproval', { reason: null }, allow('deny'), { decision: 'decline' }],
    [
      'item/permissions/requestApproval',
      { permissions: { network: true } },
      allow('allow_session'),
      { permissions: { network: true }, scope: 'session' },
    ],
    ['item/permissions/requestApproval', { permissions: { a: 1 } }, allow('deny'), { permissions: {}, scope: 'turn' }],
    [
      'item/tool/requestUserInput',
      { questions: twice },
      { kind: 'question', answers },
      { answers: { [question.id]: { answers: ['0'] }, y: { answers: ['1'] } } },
    ],
    [
      'mcpServer/elicitation/request',
      { serverName: 's', message: 'May I?' },
      { kind: 'mcp_elicitation', action: 'accept' },
      { action: 'accept', content: {}, _meta: null },
    ],
  ])('carries %s to the user and back', (method, params, response, result) => {
    const interaction = ask(method, params);
    interactionRequest(interaction.request);
    expect(interaction.toResult(response)).toEqual(result);
    expect(() => interaction.toResult({ kind: 'confirmation', confirmed: true })).toThrow(
      'interaction_response_mismatch',
    );
  });

  it('offers only what Codex accepts', () => {
    const scopesOf = (availableDecisions?: unknown[]) =>
      ask('item/commandExecution/requestApproval', { availableDecisions }).request;
    expect(scopesOf()).toMatchObject({ scopes: ['once', 'session'] });
    expect(scopesOf(['accept', { acceptWithExecpolicyAmendment: {} }, 'cancel'])).toMatchObject({ scopes: ['once'] });
    expect(scopesOf(['decline'])).toMatchObject({ scopes: [] });
  });

  it('refuses what cannot be shown, and declines a form that nobody can fill in', () => {
    expect(() => ask('item/tool/requestUserInput', { questions: [{ id: 'a' }] })).toThrow(
      'Invalid Codex interaction payload',
    );
    const form = {
      method: 'mcpServer/elicitation/request',
      id: 0,
      params: { requestedSchema: { required: ['name'] } },
    };
    expect(resultWithoutUser(form)).toMatchObject({ action: 'decline' });
  });
});
