import type { ClaudeCredential, CredentialRoute, CredentialSnapshot } from '../../credential-resolution/index.ts';

/** The model and how hard it thinks, as a session starts with it or changes to it. */
export interface ClaudeExecutionSelection {
  model: string;
  requestedReasoningEffort?: string;
  maximumContextWindowTokens: number;
  maximumOutputTokens?: number;
}

/** A local model bridge that runs now. */
export interface ClaudeBridgeBinding {
  baseUrl: string;
  /** The bridge answers nobody without it. */
  secret: string;
  /** Fails when that bridge has ended meanwhile. */
  assertCurrent(): void;
}

/** What Claude Code is told about its route once it runs, and has to report back. */
export interface ClaudeFlagSettings {
  availableModels?: string[];
  model: string;
  effortLevel: string;
  autoCompactWindow: null;
  env: Record<string, string>;
}

export const DEFAULT_EFFORT = 'medium';

/** Every other way to a model that a user's own settings may name. */
const BLANKED_VARIABLES = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_CUSTOM_HEADERS',
  'ANTHROPIC_AWS_API_KEY',
  'ANTHROPIC_AWS_BASE_URL',
  'ANTHROPIC_AWS_WORKSPACE_ID',
  'ANTHROPIC_BEDROCK_BASE_URL',
  'ANTHROPIC_BEDROCK_MANTLE_BASE_URL',
  'ANTHROPIC_FOUNDRY_API_KEY',
  'ANTHROPIC_FOUNDRY_AUTH_TOKEN',
  'ANTHROPIC_FOUNDRY_BASE_URL',
  'ANTHROPIC_FOUNDRY_RESOURCE',
  'ANTHROPIC_PROFILE',
  'ANTHROPIC_VERTEX_BASE_URL',
  'ANTHROPIC_VERTEX_PROJECT_ID',
  'AWS_ACCESS_KEY_ID',
  'AWS_BEARER_TOKEN_BEDROCK',
  'AWS_PROFILE',
  'AWS_SECRET_ACCESS_KEY',
  'AWS_SESSION_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDE_CODE_USE_ANTHROPIC_AWS',
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_FOUNDRY',
  'CLAUDE_CODE_USE_LOCAL_OAUTH',
  'CLAUDE_CODE_USE_STAGING_OAUTH',
  'CLAUDE_CODE_USE_VERTEX',
  'CLOUD_ML_REGION',
  'GOOGLE_APPLICATION_CREDENTIALS',
  'USE_LOCAL_OAUTH',
  'USE_STAGING_OAUTH',
];

export interface ClaudeLaunchRoute {
  credentialSnapshot: CredentialSnapshot;
  bridgeBinding?: ClaudeBridgeBinding;
  /** For requests to the bridge; names and values without line breaks. */
  bridgeDiagnosticHeaders?: Record<string, string>;
}

export function buildClaudeLaunchSettings({
  availableModels,
  initialExecutionSelection: selection,
  ...route
}: ClaudeLaunchRoute & {
  availableModels?: readonly string[];
  initialExecutionSelection: Omit<ClaudeExecutionSelection, 'model'>;
}): ClaudeFlagSettings {
  return route.credentialSnapshot.withRoute(({ credential, modelId, capabilities }) => {
    if (credential.vendorType !== 'claude_code') throw new Error('Claude launch settings require Claude credentials');
    const blank: ClaudeFlagSettings = {
      ...(availableModels && { availableModels: [...availableModels] }),
      model: '',
      effortLevel: '',
      autoCompactWindow: null,
      env: {
        ...Object.fromEntries(BLANKED_VARIABLES.map((name) => [name, ''])),
        ...credentialVariables(credential, route),
      },
    };
    return applyClaudeExecutionSelection(blank, { ...selection, model: claudeRouteModel(modelId, capabilities) });
  });
}

/** The same settings with another model or effort. */
export function applyClaudeExecutionSelection(
  settings: Pick<ClaudeFlagSettings, 'availableModels' | 'env'>,
  selection: ClaudeExecutionSelection & { availableModels?: readonly string[] },
): ClaudeFlagSettings {
  const { model, requestedReasoningEffort: effortLevel = DEFAULT_EFFORT } = selection;
  const availableModels = selection.availableModels ?? settings.availableModels;
  return {
    ...(availableModels && { availableModels: [...availableModels] }),
    model,
    effortLevel,
    autoCompactWindow: null,
    env: {
      ...settings.env,
      ...modelVariables(model),
      CLAUDE_CODE_EFFORT_LEVEL: effortLevel,
      CLAUDE_CODE_MAX_CONTEXT_TOKENS: String(selection.maximumContextWindowTokens),
      CLAUDE_CODE_MAX_OUTPUT_TOKENS: String(selection.maximumOutputTokens ?? ''),
    },
  };
}

/** Claude Code picks models by their class; whichever it picks has to be the one of the route. */
export const modelVariables = (model: string) => ({
  ANTHROPIC_MODEL: model,
  ANTHROPIC_DEFAULT_HAIKU_MODEL: model,
  ANTHROPIC_DEFAULT_SONNET_MODEL: model,
  ANTHROPIC_DEFAULT_OPUS_MODEL: model,
});

/** The key, the address and, for the bridge, where it has to forward to. */
export function credentialVariables(
  { authEnv, apiKey, baseUrl, bridgeRoute }: ClaudeCredential,
  { bridgeBinding, bridgeDiagnosticHeaders }: Omit<ClaudeLaunchRoute, 'credentialSnapshot'>,
): Record<string, string> {
  if (bridgeRoute && !bridgeBinding) throw new Error('bridge_unavailable');
  if (bridgeBinding && !bridgeRoute) throw new Error('bridge_route_invalid');
  const variables = {
    ANTHROPIC_BASE_URL: bridgeBinding?.baseUrl ?? baseUrl,
    // Where it has none, Claude Code adds the key of the user's own sign-in to the token.
    ANTHROPIC_API_KEY: apiKey,
    [authEnv]: apiKey,
  };
  if (!bridgeRoute || !bridgeBinding) return variables;
  const headers = {
    'X-Varlune-Bridge-Secret': bridgeBinding.secret,
    'X-Varlune-Upstream-Endpoint': bridgeRoute.upstreamEndpoint,
    'X-Varlune-Upstream-Protocol': bridgeRoute.upstreamProtocol,
    ...bridgeDiagnosticHeaders,
  };
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}`);
  return { ...variables, ANTHROPIC_CUSTOM_HEADERS: lines.join('\n') };
}

const LARGE_WINDOW = 1_000_000;
const LARGE_WINDOW_SUFFIX = '[1m]';

/** The model's name for Claude Code, which tells the large context window by a suffix. */
export function claudeRouteModel(
  modelId: string,
  { maximumContextWindowTokens: window }: CredentialRoute['capabilities'],
): string {
  if (window !== undefined && !isTokenCount(window)) throw new Error('unsupported Claude context window');
  const model = modelId.trim().replace(/(?:\[1m\])+$/, '');
  if (!model) throw new Error('Claude route model is required');
  return window === LARGE_WINDOW ? model + LARGE_WINDOW_SUFFIX : model;
}

export const isTokenCount = (value: number): boolean => Number.isSafeInteger(value) && value > 0;
