import { claudeLogoUrl, gptLogoUrl } from '#pages/assets/icons/index.ts';
import type { CloudAgent } from '../records.ts';

export type AgentVendor = CloudAgent['vendorType'];

/** The programs that can drive an agent. */
export const agentRuntimes = [
  { vendorType: 'claude_code', label: 'Claude Code', icon: claudeLogoUrl },
  { vendorType: 'codex', label: 'Codex', icon: gptLogoUrl },
] as const satisfies { vendorType: AgentVendor; label: string; icon: string }[];

export const runtimeOf = (vendorType: string | null | undefined) =>
  agentRuntimes.find((runtime) => runtime.vendorType === vendorType);

/** Whatever is not known by name runs on the first one. */
export const vendorLabel = (vendorType: string | null | undefined): string =>
  (runtimeOf(vendorType) ?? agentRuntimes[0]).label;
