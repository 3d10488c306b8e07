/** The processes of the agents, and what they say. */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';
import {
  ClaudePlugins,
  claudeSubagentSystemPromptAppend,
  claudeSystemPromptAppend,
  RunningTemporarySessions,
} from '../adapters/claude/index.ts';
import { CodexProcessManager } from '../adapters/codex/index.ts';
import type { Chat } from '../contract/chat.ts';
import type { CredentialResolver } from '../credential-resolution/index.ts';
import { CompositeNativeLaunch } from './composite-native-launch.ts';
import { startFolderQuestions } from './folder-questions.ts';
import { FolderTrust } from './folder-trust.ts';
import { LocalModelBridgeProcessManager } from './local-model-bridge-process-manager.ts';
import type { NativeLaunchOptions } from './native-launch.ts';
import { NativeRuntimeFactory } from './native-runtime-factory.ts';
import { stateOfStartupFiles } from './startup-files.ts';
import { bindPowerMonitor, RuntimeLifecycleManager } from './runtime-lifecycle-manager.ts';

export interface RuntimeOptions extends Pick<
  NativeLaunchOptions,
  | 'resolvers'
  | 'createInlineMediaResolver'
  | 'resolveMcpServerDisplayName'
  | 'claudeSessions'
  | 'loadClaudeSkillDisplayNames'
> {
  credentialResolver: CredentialResolver;
  /** Where the programs lie that run beside the host. */
  programs: string;
  /** Made by the program itself for a chat. */
  isOwnFolder(folder: string): boolean;
  /** Whether the file lies in a repository without being a part of it. */
  isUntracked(file: string): Promise<boolean>;
}

export interface Runtime extends Pick<RuntimeOptions, 'isOwnFolder'> {
  lifecycle: RuntimeLifecycleManager;
  modelBridge: LocalModelBridgeProcessManager;
  runtimeFactory: NativeRuntimeFactory;
  /** What an agent finds when it starts in the folder now. Nothing where the user has to be asked first. */
  stateOfFolder(workingDirectory: string): Promise<string | undefined>;
}

export function startRuntime(chat: Chat, options: RuntimeOptions): Runtime {
  const { desktop, remoteCaller } = chat;
  const { services, folders, exit, diagnostics } = desktop;
  const { credentialResolver, programs, isOwnFolder, isUntracked, ...launch } = options;
  const lifecycle = new RuntimeLifecycleManager({ onDiagnostic: ({ code }) => reportDiagnosticCode(code) });
  exit.onExit(bindPowerMonitor(services.power, lifecycle));
  const modelBridge = new LocalModelBridgeProcessManager({
    command: [process.execPath, join(programs, 'model-bridge/main.ts')],
    workingDirectory: folders.home,
  });
  exit.onExit(() => modelBridge.shutdown());
  const folderTrust = new FolderTrust({
    home: folders.home,
    file: join(folders.userData, 'local-cli/trusted-folders.json'),
    isOwnFolder,
    isUntracked,
    ask: startFolderQuestions(chat),
  });
  const temporarySessions = new RunningTemporarySessions(join(folders.userData, 'local-cli/temporary-sessions'));
  void temporarySessions.clearKilled().catch(() => {});
  const launchPort = new CompositeNativeLaunch({
    ...launch,
    isTrustedFolder: ({ workingDirectory, isForBrowser }) =>
      isForBrowser ? folderTrust.isKnownAsTrusted(workingDirectory) : folderTrust.isTrusted(workingDirectory),
    diagnostics,
    codexHome: folders.codexHome,
    codexProcessManager: new CodexProcessManager(),
    claudePlugins: new ClaudePlugins(),
    temporarySessions,
    claudeSystemPromptAppend,
    claudeSubagentSystemPromptAppend,
    claudeBuiltInMcpServers: [
      {
        key: 'varlune_products',
        transport: 'stdio',
        command: process.execPath,
        args: [join(programs, 'product-mcp-server/main.mjs')],
      },
    ],
    localModelBridge: modelBridge,
  });
  const runtimeFactory = new NativeRuntimeFactory({
    credentialResolver,
    launchPort: {
      async launch(request) {
        const { workingDirectory } = request;
        const isForBrowser = remoteCaller.current() !== undefined;
        // Whoever tidies up has not given up the chat that it was made for.
        if (isOwnFolder(workingDirectory)) await mkdir(workingDirectory, { recursive: true }).catch(() => {});
        return remoteCaller.leave(() => launchPort.launch({ ...request, isForBrowser }));
      },
    },
    diagnostics,
  });
  const stateOfFolder = async (folder: string): Promise<string | undefined> =>
    (await folderTrust.isKnownAsTrusted(folder)) ? stateOfStartupFiles(folder, folders.home) : undefined;
  return { lifecycle, modelBridge, runtimeFactory, stateOfFolder, isOwnFolder };
}
