import type { AccountCall, Routes } from './routes.ts';

/** The service's own models: what they are, and the key with which the agents use them. */
export const modelRoutes: Routes<AccountCall> = {
  'GET /model-definitions': () => ({ items: MODELS.map(({ window: _, ...definition }) => definition) }),
  'GET /model-specifications': () => ({
    items: MODELS.map(({ modelId, provider, window }) => ({
      modelId,
      provider,
      aliases: [],
      maximumContextWindowTokens: window,
      maximumOutputTokens: 64_000,
      releaseDate: '2026-01-01',
    })),
  }),
  'GET /subscription/current-user-credential': ({ account: { apiKey, subscription, credits }, modelsUrl }) =>
    subscription.hasActivePaidSubscription || credits.forPages.accountCreditBalance > 0
      ? {
          apiKey,
          claude: { baseUrl: modelsUrl, authEnv: 'ANTHROPIC_API_KEY' },
          codex: { baseUrl: `${modelsUrl}/v1` },
        }
      : undefined,
};

const CLAUDE = {
  vendorType: 'claude_code',
  provider: 'Anthropic',
  modelGroup: 'Claude',
  reasoningEfforts: ['low', 'medium', 'high'],
  defaultReasoningEffort: 'medium',
  iconKey: 'claude',
  iconUrl: null,
  window: 200_000,
};

const GPT = {
  ...CLAUDE,
  vendorType: 'codex',
  provider: 'OpenAI',
  modelGroup: 'GPT',
  iconKey: 'gpt',
  window: 272_000,
};

const MODELS = [
  {
    ...CLAUDE,
    modelId: 'claude-sonnet-5',
    displayName: 'Claude Sonnet 5',
    description: 'For everyday work',
    rate: '1x',
  },
  { ...CLAUDE, modelId: 'claude-opus-5', displayName: 'Claude Opus 5', description: 'For hard problems', rate: '5x' },
  { ...GPT, modelId: 'gpt-5.2', displayName: 'GPT-5.2', description: 'For everyday work', rate: '1x' },
  { ...GPT, modelId: 'gpt-5.2-codex', displayName: 'GPT-5.2 Codex', description: 'Made for code', rate: '1.5x' },
];
