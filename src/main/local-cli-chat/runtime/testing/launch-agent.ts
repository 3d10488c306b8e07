import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, vi } from 'vitest';
import type { InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import type { PermissionMode } from '#shared-types/local-cli-chat/session.ts';
import type { RuntimeInput } from '../../adapters/unified/runtime-inputs.ts';
import { CredentialSnapshot, type RuntimeCredential } from '../../credential-resolution/index.ts';
import type { LocalCliDiagnostics } from '../../diagnostics/index.ts';
import type { NativeInteraction, NativeRuntimeHandle, ProcessExit } from '../../contract/native-runtime.ts';
import { CompositeNativeLaunch } from '../composite-native-launch.ts';
import type { NativeLaunchOptions, NativeLaunchRequest } from '../native-launch.ts';

export const KEY = 'a-very-secret-key';

export interface LaunchWorld extends Partial<NativeLaunchRequest> {
  options?: Partial<NativeLaunchOptions>;
  credential?: RuntimeCredential;
  /** Given to every prompt. */
  answer?: InteractionResponse;
}

export const credentials = {
  codex: { vendorType: 'codex', baseUrl: 'http://127.0.0.1:9/v1', apiKey: KEY, model: 'm', wireApi: 'responses' },
  claude_code: {
    vendorType: 'claude_code',
    baseUrl: 'http://127.0.0.1:9',
    apiKey: KEY,
    model: 'm',
    authEnv: 'ANTHROPIC_API_KEY',
  },
} as const satisfies Record<string, RuntimeCredential>;

/** Launches an agent in a folder, with as much of session execution around it as a process needs. */
export async function launchAgent(
  vendorType: 'codex' | 'claude_code',
  folder: string,
  { options, answer, credential = credentials[vendorType], ...request }: LaunchWorld,
) {
  const heard: (RuntimeInput | ProcessExit)[] = [];
  const recorded: object[] = [];
  const prompts = new Map<string | number, NativeInteraction>();
  const confirmed: PermissionMode[] = [];
  let turnsAwaited = 0;
  const record = (entry: object) => void recorded.push(structuredClone(entry));
  const diagnostics: LocalCliDiagnostics = {
    emit: record,
    trace: record,
    conversion: record,
    snapshotSupportLogs: async () => [],
  };
  const credentialSnapshot = new CredentialSnapshot({
    supplierId: 'custom:mine',
    vendorType,
    modelId: 'm',
    compatibleModelIds: ['m', 'n'],
    credential,
    capabilities: { maximumContextWindowTokens: 100_000 },
  });
  const launch = new CompositeNativeLaunch({
    diagnostics,
    codexHome: join(folder, 'codex-home'),
    isTrustedFolder: async () => true,
    ...options,
  } as NativeLaunchOptions);
  const runtime = await launch.launch({
    vendorType,
    operation: 'start',
    persistenceMode: 'persistent',
    supplierId: 'custom:mine',
    modelId: 'm',
    permissionMode: 'ask',
    workingDirectory: folder,
    credentialSnapshot,
    onRuntimeInput(input) {
      heard.push(input);
      return [];
    },
    async onInteraction(interaction) {
      prompts.set(interaction.nativeRequestId, interaction);
      if (answer) setImmediate(() => void interaction.respond(answer));
      return { ...interaction.request, interactionId: `published-${prompts.size}` };
    },
    onInteractionCancelled: (_, id) => prompts.get(id)?.expire(),
    onPermissionModeConfirmed: (_, mode) => confirmed.push(mode),
    onNativeComposerEvent: () => {},
    onNativeTitleControlSettled: () => {},
    onProcessExit: (exit) => void heard.push(exit),
    ...request,
  });
  return {
    runtime,
    heard,
    recorded,
    prompts,
    confirmed,
    credentialSnapshot,
    items: () => heard.flatMap((input) => ('item' in input ? [`${input.item.type} ${input.item.status}`] : [])),
    /** Waits for the end of the next turn. */
    turnEnded() {
      const number = ++turnsAwaited;
      const ends = () => heard.filter((input) => 'type' in input && input.type === 'turn.completed');
      return vi.waitFor(() => expect(ends().length).toBeGreaterThanOrEqual(number));
    },
  };
}

/** It closes its input first, and only then tells why it cannot run. */
export async function installBrokenAgent(folder: string, words = ''): Promise<string> {
  const path = join(folder, 'broken');
  const script = `#!/bin/sh\nexec 0<&-\nsleep 0.5\necho '${words}Not for this computer' >&2\nexit 1\n`;
  await writeFile(path, script, { mode: 0o755 });
  return path;
}

let operations = 0;

export async function send(runtime: NativeRuntimeHandle, text: string, mode: PermissionMode = 'ask') {
  const { session } = runtime;
  const message = { session, operationId: `operation-${++operations}` };
  const outcome = await runtime.sendNative(
    session.vendorType === 'codex'
      ? { ...message, vendorType: 'codex', content: [{ type: 'text', text, text_elements: [] }] }
      : { ...message, vendorType: 'claude_code', content: [{ type: 'text', text }] },
    mode,
    () => false,
  );
  return outcome!;
}
