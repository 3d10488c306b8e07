import { expect, test } from 'vitest';
import { type ClaudeCredential, CredentialSnapshot } from '../../credential-resolution/index.ts';
import { buildClaudeCliArguments, type ClaudeArguments, claudeSessionEnvironment } from './claude-command-line.ts';
import {
  applyClaudeExecutionSelection,
  buildClaudeLaunchSettings,
  claudeRouteModel,
} from './claude-launch-settings.ts';
import {
  adoptConfirmedRouteSettings,
  effectiveMaxContextTokens,
  isModelOrEffortCommand,
  routeSettingsConfirmed,
} from './route-settings.ts';

const direct: ClaudeCredential = {
  vendorType: 'claude_code',
  baseUrl: 'http://127.0.0.1:9',
  apiKey: 'the-key',
  model: 'm1',
  authEnv: 'ANTHROPIC_AUTH_TOKEN',
};
const bridged: ClaudeCredential = {
  ...direct,
  bridgeRoute: { upstreamEndpoint: 'http://127.0.0.1:9/v1/responses', upstreamProtocol: 'openai_responses' },
};
const snapshotOf = (credential: ClaudeCredential, maximumContextWindowTokens?: number) =>
  new CredentialSnapshot({
    supplierId: 's',
    vendorType: 'claude_code',
    modelId: 'm1',
    compatibleModelIds: ['m1'],
    credential,
    capabilities: { maximumContextWindowTokens },
  });
const selection = { model: 'm1', maximumContextWindowTokens: 200_000 };
const bridgeBinding = { baseUrl: 'http://127.0.0.1:7', secret: 's1', assertCurrent: () => {} };

const session: ClaudeArguments = { nativeSessionId: 'id', resume: false, ephemeral: false, permissionMode: 'ask' };

test.each<[Partial<ClaudeArguments>, string]>([
  [
    {},
    'user,project,local --settings {"apiKeyHelper":"","cleanupPeriodDays":36500} --session-id id --permission-mode default',
  ],
  [
    { resume: true, permissionMode: 'full_access', availableModels: ['m1', 'm2'] },
    'user,project,local --settings {"availableModels":["m1","m2"],"apiKeyHelper":"","cleanupPeriodDays":36500} --resume id --permission-mode bypassPermissions',
  ],
  [
    { ignoresFolderSettings: true, hasChosenRetention: true },
    'user --strict-mcp-config --settings {"apiKeyHelper":""} --session-id id --permission-mode default',
  ],
  [
    { mcpServers: { own: { type: 'stdio', command: 'node', args: ['own.mjs'] } } },
    'user,project,local --settings {"apiKeyHelper":"","cleanupPeriodDays":36500} --mcp-config {"mcpServers":{"own":{"type":"stdio",' +
      '"command":"node","args":["own.mjs"]}}} --session-id id --permission-mode default',
  ],
  [
    { ephemeral: true, metadataDiscovery: true, appendSystemPrompt: 'Hi' },
    'user,project,local --append-system-prompt Hi --settings {"apiKeyHelper":"","cleanupPeriodDays":36500,"disableAllHooks":true,' +
      '"otelHeadersHelper":"","awsAuthRefresh":""} --mcp-config {"mcpServers":{}} --strict-mcp-config --no-session-persistence --session-id id --permission-mode default',
  ],
])('the arguments of %o', (options, end) => {
  const text = buildClaudeCliArguments({ ...session, ...options }).join(' ');
  expect(text.slice(text.indexOf('--setting-sources ') + 18)).toBe(end);
});

test('arguments that Claude Code would misread are refused', () => {
  const build = (options: Partial<ClaudeArguments>) => () => buildClaudeCliArguments({ ...session, ...options });
  expect(build({ appendSystemPrompt: ' ' })).toThrow('must be non-empty');
  for (const availableModels of [[], ['m', 'm'], [' m']]) expect(build({ availableModels })).toThrow('canonical');
});

test('the environment holds this credential and no other', () => {
  const baseEnvironment = {
    PATH: '/usr/bin',
    ANTHROPIC_API_KEY: 'the key of the shell',
    CLAUDE_CODE_USE_BEDROCK: '1',
    CLAUDE_CODE_GIT_BASH_PATH: 'C:\\bash.exe',
    CLAUDE_CONFIG_DIR: '/elsewhere',
    CLAUDE_CODE_MAX_OUTPUT_TOKENS: '5',
    OTHER: 'stays',
  };
  const options = { cliPath: '/opt/claude/claude', baseEnvironment, initialExecutionSelection: selection };
  const own = claudeSessionEnvironment({ ...options, credentialSnapshot: snapshotOf(direct) }, options.cliPath);
  expect(own).toMatchObject({
    ANTHROPIC_AUTH_TOKEN: 'the-key',
    ANTHROPIC_API_KEY: 'the-key',
    ANTHROPIC_BASE_URL: direct.baseUrl,
    ANTHROPIC_MODEL: 'm1',
    CLAUDE_CODE_GIT_BASH_PATH: 'C:\\bash.exe',
    CLAUDE_CODE_MAX_CONTEXT_TOKENS: '200000',
    OTHER: 'stays',
  });
  for (const name of ['CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CONFIG_DIR']) {
    expect(own[name]).toBeUndefined();
  }
  expect(own.CLAUDE_CODE_MAX_OUTPUT_TOKENS).toBeUndefined();
  expect(own.PATH?.startsWith('/opt/claude:')).toBe(true);

  const users = claudeSessionEnvironment({ cliPath: options.cliPath, baseEnvironment }, options.cliPath);
  expect(users).toMatchObject({ ANTHROPIC_API_KEY: 'the key of the shell', LANG: 'en_US.UTF-8' });
  expect(users.CLAUDE_CONFIG_DIR).toBeUndefined();
});

test('a provider behind the bridge is told to the bridge, and never reached without it', () => {
  const credentialSnapshot = snapshotOf(bridged);
  const build = (more: object) =>
    buildClaudeLaunchSettings({ credentialSnapshot, initialExecutionSelection: selection, ...more });
  expect(build({ bridgeBinding, bridgeDiagnosticHeaders: { 'X-Session': 'id' } }).env).toMatchObject({
    ANTHROPIC_BASE_URL: bridgeBinding.baseUrl,
    ANTHROPIC_CUSTOM_HEADERS:
      'X-Varlune-Bridge-Secret: s1\nX-Varlune-Upstream-Endpoint: http://127.0.0.1:9/v1/responses\n' +
      'X-Varlune-Upstream-Protocol: openai_responses\nX-Session: id',
  });
  expect(() => build({})).toThrow('bridge_unavailable');
  expect(() => build({ credentialSnapshot: snapshotOf(direct), bridgeBinding })).toThrow('bridge_route_invalid');
});

test.each([
  ['m[1m][1m]', 200_000, 'm'],
  ['m[1m][1m]', 1_000_000, 'm[1m]'],
  [' m ', undefined, 'm'],
])('the model %s with a window of %s is %s', (id, maximumContextWindowTokens, model) =>
  expect(claudeRouteModel(id, { maximumContextWindowTokens })).toBe(model),
);

test('a model needs a name and a whole window', () => {
  expect(() => claudeRouteModel('[1m]', {})).toThrow('Claude route model is required');
  for (const maximumContextWindowTokens of [0, 1.5]) {
    expect(() => claudeRouteModel('m', { maximumContextWindowTokens })).toThrow('unsupported Claude context window');
  }
});

const settings = buildClaudeLaunchSettings({
  credentialSnapshot: snapshotOf(direct),
  availableModels: ['m1', 'm2'],
  initialExecutionSelection: { ...selection, requestedReasoningEffort: 'xhigh' },
});
/** What Claude Code reports, with changes. */
const reported = (effective: object = {}, applied: object = {}) => ({
  effective: { ...settings, ...effective },
  applied: { model: 'm1', effort: 'xhigh', ...applied },
});

test.each<[string, ReturnType<typeof reported>, boolean]>([
  ['as asked', reported(), true],
  ['an effort that the model lowers', reported({}, { effort: 'high' }), true],
  ['a window for compaction that the user has set himself', reported({ autoCompactWindow: 100_000 }), true],
  ['a model without efforts', reported({}, { effort: null }), true],
  ['more effort than asked', reported({}, { effort: 'max' }), false],
  ['models of an earlier list beside ours', reported({ availableModels: ['m0', 'm2', 'm1'] }), true],
  ['a model of ours that is missing', reported({ availableModels: ['m1'] }), false],
  ['another model', reported({}, { model: 'm2' }), false],
  ['a blanked variable that is not reported', reported({ env: { ...settings.env, AWS_PROFILE: undefined } }), false],
])('the route is confirmed by what is reported, %s: %s', (_, answer, isConfirmed) =>
  expect(routeSettingsConfirmed(answer, settings)).toBe(isConfirmed),
);

test('the choice that the user made inside Claude Code is kept, the credential too', () => {
  const adopted = adoptConfirmedRouteSettings(settings, reported({}, { model: 'm2', effort: 'low' }));
  expect(adopted).toMatchObject({ model: 'm2', effortLevel: 'low', availableModels: ['m1', 'm2'] });
  expect(adopted.env).toMatchObject({
    ANTHROPIC_MODEL: 'm2',
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'm2',
    CLAUDE_CODE_EFFORT_LEVEL: 'low',
    ANTHROPIC_AUTH_TOKEN: 'the-key',
  });
  expect(applyClaudeExecutionSelection(adopted, { ...selection, maximumOutputTokens: 9 })).toMatchObject({
    model: 'm1',
    effortLevel: 'medium',
    availableModels: ['m1', 'm2'],
    env: { ANTHROPIC_MODEL: 'm1', CLAUDE_CODE_MAX_OUTPUT_TOKENS: '9', ANTHROPIC_AUTH_TOKEN: 'the-key' },
  });
});

test.each([
  ['1000000', 1_000_000],
  ['1e6', undefined],
  ['0', undefined],
])('a context window reported as %s is %s', (text, tokens) =>
  expect(effectiveMaxContextTokens({ effective: { env: { CLAUDE_CODE_MAX_CONTEXT_TOKENS: text } } })).toBe(tokens),
);

test.each([
  [' /model opus', true],
  ['/effort', true],
  ['<command-name>/model</command-name>', true],
  ['/models', false],
  ['use /model', false],
])('%s changes the model or effort: %s', (text, changes) => expect(isModelOrEffortCommand(text)).toBe(changes));
