import { sha256Hex } from '../../../kit/hash.ts';
import { type CodexCredential, isProviderUrl } from '../../credential-resolution/credential-snapshot.ts';

export interface CodexProcessConfigInput {
  runtimeInstanceId: string;
  codexHome: string;
  /** Without it Codex runs on what the user has configured himself. */
  credential?: CodexCredential;
  maximumContextWindowTokens?: number;
  inheritedEnv: NodeJS.ProcessEnv;
}

const PROVIDER = 'varlune_runtime';
const CREDENTIAL_VARIABLE = 'VARLUNE_CODEX_CREDENTIAL_';
/** Codex offers its plan tool to no model by itself. */
const COMMON_SETTINGS = { sandbox_mode: 'danger-full-access', 'tools.update_plan.enabled': true };

/** The arguments and the environment of an app-server. The key is only in the environment. */
export function buildCodexProcessConfig(input: CodexProcessConfigInput): { args: string[]; env: NodeJS.ProcessEnv } {
  const { runtimeInstanceId, codexHome, credential, maximumContextWindowTokens } = input;
  validate(input);
  const inherited = Object.entries(input.inheritedEnv).filter(([name]) => !name.startsWith(CREDENTIAL_VARIABLE));
  const env = { ...Object.fromEntries(inherited), CODEX_HOME: codexHome };
  if (!credential) return { args: serverArguments(COMMON_SETTINGS), env };

  // The name differs for each process and says nothing about the key.
  const keyVariable = CREDENTIAL_VARIABLE + sha256Hex(runtimeInstanceId).toUpperCase();
  const provider = `model_providers.${PROVIDER}`;
  const args = serverArguments({
    ...COMMON_SETTINGS,
    model: credential.model,
    model_provider: PROVIDER,
    model_context_window: maximumContextWindowTokens,
    [`${provider}.name`]: 'Varlune Runtime',
    [`${provider}.base_url`]: credential.baseUrl,
    [`${provider}.env_key`]: keyVariable,
    [`${provider}.wire_api`]: credential.wireApi,
    [`${provider}.requires_openai_auth`]: false,
    // The commands of the model have no use for the key, and a snapshot of the shell would write it into a file.
    [`shell_environment_policy.set.${keyVariable}`]: '',
    'features.shell_snapshot': false,
  });
  return { args, env: { ...env, [keyVariable]: credential.apiKey } };
}

function serverArguments(settings: Record<string, string | number | boolean | undefined>): string[] {
  const given = Object.entries(settings).filter(([, value]) => value !== undefined);
  const overrides = given.flatMap(([name, value]) => ['-c', `${name}=${JSON.stringify(value)}`]);
  return ['app-server', '--listen', 'stdio://', ...overrides];
}

function validate({ runtimeInstanceId, codexHome, credential, maximumContextWindowTokens }: CodexProcessConfigInput) {
  const check = (isValid: boolean, message: string): void => {
    if (!isValid) throw new Error(message);
  };
  check(isUsable(runtimeInstanceId) && runtimeInstanceId.length <= 256, 'invalid runtime instance identifier');
  check(isUsable(codexHome), 'invalid CODEX_HOME');
  if (!credential) return;
  check(isUsable(credential.model), 'invalid Codex model');
  check(isUsable(credential.apiKey), 'invalid Codex credential');
  check(credential.wireApi === 'responses', 'unsupported Codex wire API');
  check(isProviderUrl(credential.baseUrl), 'invalid Codex provider URL');
  const isWindow = maximumContextWindowTokens === undefined || isPositive(maximumContextWindowTokens);
  check(isWindow, 'invalid Codex context window');
}

const isUsable = (text: string): boolean => text.trim() !== '' && !text.includes('\0');

const isPositive = (value: number): boolean => Number.isSafeInteger(value) && value > 0;
