import { useAuthStore } from '#pages/auth/index.ts';
import { parseJson, readStored, writeStored } from '#pages/kit/page-storage.ts';
import type { ServiceModelDefinition } from '#pages/stores/models/official-models.ts';
import type { AgentVendor } from './agent-runtimes.ts';

export interface AgentModelChoice {
  readonly modelName: string;
  readonly reasoningEffort: string | null;
}

/** Which model an agent last had on each runtime, by "agent:runtime", for each account. */
type Preferences = Readonly<Record<string, AgentModelChoice>>;

const storageKey = (): string => `varlune_agent_models_${useAuthStore().userId}`;
const read = (): Preferences => Object(parseJson(readStored(storageKey()))) as Preferences;

export const getAgentModelPreference = (agentId: string, vendorType: AgentVendor): AgentModelChoice | undefined =>
  read()[`${agentId}:${vendorType}`];

export function rememberAgentModelPreference(agentId: string, vendorType: AgentVendor, choice: AgentModelChoice): void {
  writeStored(storageKey(), JSON.stringify({ ...read(), [`${agentId}:${vendorType}`]: choice }));
}

/** The remembered one as far as it is still offered. Nothing when there is no model at all. */
export function pickAgentModelChoice(
  models: readonly ServiceModelDefinition[],
  remembered?: AgentModelChoice,
): AgentModelChoice | undefined {
  const model = models.find(({ modelId }) => modelId === remembered?.modelName) ?? models[0];
  if (!model) return undefined;
  const effort = model.modelId === remembered?.modelName ? remembered.reasoningEffort : null;
  return { modelName: model.modelId, reasoningEffort: effectiveEffort(model, effort) };
}

/** The wanted one where the model knows it, or else the model's usual one. */
export const effectiveEffort = (model: ServiceModelDefinition, wanted?: string | null): string | null =>
  model.reasoningEfforts.find((effort) => effort === wanted) ??
  model.defaultReasoningEffort ??
  model.reasoningEfforts[0] ??
  null;
