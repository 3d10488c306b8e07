import type { ManagedCliTool } from '#shared-types/desktop-records.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';

export interface ManagedCli {
  /** The name by which sessions know the agent. */
  vendorType: VendorType;
  step: 'claude' | 'codex';
  packageName: string;
  label: string;
  command: string;
  /** The program is built against what this version accepts and writes. */
  pinnedVersion: string;
}

export const managedClis: Readonly<Record<ManagedCliTool, ManagedCli>> = {
  'claude-code': {
    vendorType: 'claude_code',
    step: 'claude',
    packageName: '@anthropic-ai/claude-code',
    label: 'Claude Code',
    command: 'claude',
    pinnedVersion: '2.1.277',
  },
  codex: {
    vendorType: 'codex',
    step: 'codex',
    packageName: '@openai/codex',
    label: 'Codex CLI',
    command: 'codex',
    pinnedVersion: '0.154.0',
  },
};

export const managedCliTools = Object.keys(managedClis) as ManagedCliTool[];

export const isManagedCliTool = (value: string): value is ManagedCliTool => Object.hasOwn(managedClis, value);
