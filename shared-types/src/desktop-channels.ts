/**
 * What the desktop services of the host offer to the pages. Every page may ask, unless an entry says what a stranger is
 * answered: any page but that of the main window.
 */
import { unchecked } from './catalogue.ts';
import type { Family, Operation, Stream } from './catalogue.ts';
import {
  BRIDGE_DETAIL_MAXIMUM,
  booleanValue,
  defineCodec,
  identifierMatching,
  listOf,
  optional,
  record,
  refined,
  refuse,
  TEXT_MAXIMUM,
  textValue,
  valueOrNone,
} from './codec.ts';
import type { Codec, Infer } from './codec.ts';
import type * as records from './desktop-records.ts';
import * as files from './desktop-results.ts';
import { membersOf, webAddress } from './extension-values.ts';
import type { UpdateState } from './updates.ts';

interface Refusals<Answer> {
  readonly toStranger?: Answer;
  /** Without it a request whose input fails its check fails itself. */
  readonly toWrongInput?: Answer;
}
export type DesktopOperation = Operation & Refusals<unknown>;

const operation =
  <const Kind extends Operation['kind']>(kind: Kind) =>
  <Input extends Codec<unknown> | undefined, Result extends Codec<unknown>>(
    input: Input,
    result: Result,
    refusals: Refusals<Infer<Result>> = {},
  ) => ({ kind, input, result, admission: 'open' as const, ...refusals });

const request = operation('request');
const notice = operation('notice');
const stream = <Payload>(): Stream<Codec<Payload>> => ({ kind: 'stream', payload: unchecked<Payload>() });
const bareStream: Stream<undefined> = { kind: 'stream', payload: undefined };

const none = undefined;
const nothing = unchecked<void>();
const text = defineCodec(textValue());
const boolean = defineCodec(booleanValue());
const address = defineCodec(
  refined(textValue(), (value) => {
    if (!webAddress(value)) refuse('expected web address');
  }),
);

/** Any other text counts as the first one. */
const eitherOf =
  <const Usual extends string, const Other extends string>(usual: Usual, other: Other) =>
  (value: unknown): Usual | Other =>
    value === other ? other : usual;

// ---- Files and images ----

/** An answer out of form becomes the failure that the page knows how to tell. */
const answered = <T>(check: (reply: unknown) => T | undefined, fallback: T): Codec<T> =>
  defineCodec((reply) => check(reply) ?? fallback);

const failed = <const Code extends string>(errorCode: Code) => ({ status: 'failed' as const, errorCode });
const launchFailed = <const Code extends string>(errorCode: Code) => ({ status: 'launch_failed' as const, errorCode });
const strangerFails = { toStranger: failed('invalid_sender'), toWrongInput: failed('invalid_request') };

const imageAnswer = answered(files.checkImageActionResult, failed('protocol_error'));
const copyImage = request(files.imageBytesCodec, imageAnswer, {
  ...strangerFails,
  toWrongInput: failed('invalid_image'),
});

const fileOperations = {
  recordAttachmentLocal: request(
    files.recordLocalRequestCodec,
    answered(files.checkRecordLocalResult, failed('daemon_unavailable')),
    strangerFails,
  ),
  ensureWorkspace: request(
    files.ensureWorkspaceRequestCodec,
    answered(files.checkEnsureWorkspaceResult, failed('daemon_unavailable')),
    { ...strangerFails, toWrongInput: failed('invalid_scope') },
  ),
  executeLocalFileAction: request(
    files.desktopFileActionRequestCodec,
    answered(files.checkLocalFileActionResult, launchFailed('protocol_error')),
    { toStranger: launchFailed('invalid_sender'), toWrongInput: launchFailed('invalid_request') },
  ),
  openWorkspace: request(
    files.openWorkspaceRequestCodec,
    answered(files.checkOpenWorkspaceResult, failed('protocol_error')),
    strangerFails,
  ),
  cancelDesktopFileOperation: request(
    files.cancelDesktopFileRequestCodec,
    answered(files.checkCancelDesktopFileResult, failed('protocol_error')),
    strangerFails,
  ),
  cancelDesktopFileOperationsForLogout: request(
    files.cancelAllDesktopFileRequestCodec,
    answered(files.checkCancelAllDesktopFileResult, failed('protocol_error')),
    strangerFails,
  ),

  copyPng: copyImage,
  savePng: request(files.sharePngSaveRequestCodec, imageAnswer, strangerFails),
  copyImage,
  saveImageAs: request(files.imageSaveRequestCodec, imageAnswer, strangerFails),
};

// ---- All of `desktopApi` that reaches the host ----

const installed = unchecked<records.InstalledProgram>();
const installResult = unchecked<records.InstallResult>();
const updateState = unchecked<UpdateState>();
const loginItemSettings = unchecked<records.LoginItemSettings>();

export const desktopChannels = {
  openExternal: notice(address, nothing, { toStranger: undefined }),
  openLocalPath: request(text, unchecked<boolean>(), { toStranger: false, toWrongInput: false }),
  revealLocalPath: request(text, unchecked<boolean>(), { toStranger: false, toWrongInput: false }),
  readFileFromPath: request(text, unchecked<records.LocalFileRead | null>(), { toStranger: null, toWrongInput: null }),
  getAppVersion: request(none, unchecked<string>()),
  getHomeDir: operation('immediate')(none, unchecked<string>()),
  quitApp: request(none, nothing),
  /** Whether a quit would cut something off. The page is asked before it does, and quits when the user agrees. */
  noteUnfinishedWork: notice(boolean, nothing, { toStranger: undefined }),
  onQuitAsked: bareStream,
  openDevTools: request(none, nothing),
  appendDebugLog: notice(text, nothing, { toStranger: undefined }),

  focusWindow: notice(none, nothing),
  minimizeWindow: request(none, nothing),
  toggleMaximizeWindow: request(none, nothing),
  closeWindow: request(none, nothing),
  getWindowState: request(none, unchecked<records.WindowState>()),
  onWindowStateChange: stream<records.WindowState>(),
  onAppExitStarting: bareStream,
  onTrayOpenSettings: bareStream,
  onDiskFull: bareStream,
  /** These three belong to the pages' contract, but nothing is ever pushed on them. */
  onWindowFocus: bareStream,
  onWindowBlur: bareStream,
  onMainProcessLog: stream<{ level: string; args: unknown[] }>(),

  getLoginItemSettings: request(none, loginItemSettings),
  setLoginItemSettings: request(boolean, loginItemSettings),

  /** The input names the steps that have passed already. */
  runStartupPreflight: request(
    defineCodec(valueOrNone(listOf(membersOf({ step: textValue(), status: textValue() })))),
    unchecked<records.StartupPreflightResult>(),
  ),
  onStartupPreflightProgress: stream<records.StartupPreflightProgress>(),
  startupBootstrap: request(none, unchecked<{ success: boolean }>()),
  checkClaudeCode: request(none, installed),
  checkCodexCli: request(none, installed),
  checkVendorLogin: request(
    defineCodec(record({ vendor: eitherOf('claude', 'codex'), trigger: eitherOf('automatic', 'manual') })),
    unchecked<records.VendorLoginStatus>(),
  ),
  checkNodeRuntime: request(none, unchecked<records.InstalledRuntime>()),
  installNodeRuntime: request(none, installResult),
  cancelNodeInstall: notice(none, nothing),
  onNodeInstallProgress: stream<records.NodeInstallProgress>(),
  installClaudeCode: request(none, installResult),
  installCodexCli: request(none, installResult),
  cancelCliInstall: notice(text, nothing),
  onCliInstallProgress: stream<records.CliInstallProgress>(),
  checkCliLatestVersion: request(
    defineCodec(record({ packageName: textValue(), currentVersion: optional(textValue()) })),
    unchecked<records.CliLatestVersionResult>(),
  ),
  getCliUpgradeStates: request(none, unchecked<records.CliUpgradeState[]>()),
  requestCliUpgrade: request(text, unchecked<records.CliUpgradeRequestResult>()),
  onCliUpgradeStateChanged: stream<records.CliUpgradeState>(),

  getUpdateState: request(none, updateState),
  checkForUpdate: request(none, updateState),
  retryUpdateDownload: request(none, updateState),
  installUpdate: request(none, unchecked<boolean>()),
  exitForMandatoryUpdate: request(none, unchecked<boolean>()),
  configureUpdateMock: request(unchecked<{ mode: string; percent: number }>(), nothing),
  onUpdateStateChanged: stream<UpdateState>(),

  daemonStatus: request(none, unchecked<records.LocalDaemonStatus>()),
  getDaemonSourceVersion: request(none, unchecked<records.DaemonSourceVersion>()),
  daemonRestart: request(none, nothing),
  daemonStop: request(none, nothing),
  logoutTeardownDaemon: request(none, nothing),
  daemonLogUrl: request(none, unchecked<string | null>()),
  daemonToggleAutoRestart: request(boolean, nothing),
  writeMachineToken: request(text, nothing, { toStranger: undefined, toWrongInput: undefined }),
  getMachineId: request(none, unchecked<string>()),

  ...fileOperations,

  /** An id that is none goes on as it is: the refusal names it. */
  createSupportBundle: request(
    defineCodec((value) => {
      const { requestId } = Object(value) as { requestId?: unknown };
      return { requestId: typeof requestId === 'string' ? requestId.trim() : '' };
    }),
    unchecked<records.SupportBundleAcceptance>(),
  ),
  onSupportBundleProgress: stream<records.SupportBundleProgressEvent>(),

  readAgentMemoryFile: request(
    defineCodec(
      record({
        agentId: identifierMatching(36, /^[\da-f-]{36}$/i, 'expected agent id'),
        relativePath: identifierMatching(TEXT_MAXIMUM, /^[^\0]+$/, 'expected path'),
      }),
    ),
    unchecked<{ content: string | null }>(),
    { toWrongInput: { content: null } },
  ),
} satisfies Family;
export type DesktopChannels = typeof desktopChannels;

// ---- Families of their own on `varlune` ----

const optionalText = optional(textValue());

export const oauthChannels = {
  start: request(
    defineCodec(
      record({
        provider: textValue(),
        clientId: optionalText,
        prompt: optional((value) => (value === null ? null : textValue()(value))),
        redirectUri: optionalText,
      }),
    ),
    unchecked<records.OAuthResult>(),
  ),
  cancel: request(none, nothing),
} satisfies Family;

export const checkoutChannels = {
  begin: request(none, unchecked<records.CheckoutReturn>()),
  /** Takes whatever names a moment; false when it names none or no receiver waits. */
  updateExpiresAt: request(
    defineCodec((value) => (typeof value === 'number' ? value : textValue()(value))),
    unchecked<boolean>(),
    { toWrongInput: false },
  ),
} satisfies Family;

/** The page's sign-in tokens at rest, encrypted by the operating system's store of secrets. */
export const secureStorageChannels = {
  encrypt: request(text, unchecked<records.SecretTextResult>(), { toStranger: { status: 'unavailable' } }),
  decrypt: request(text, unchecked<records.SecretTextResult>(), { toStranger: { status: 'unavailable' } }),
} satisfies Family;

/** Folders that bring programs of their own. Only the user at this computer can say whether they may run. */
export const folderTrustChannels = {
  answer: notice(defineCodec(record({ folder: textValue(), isTrusted: booleanValue() })), nothing, {
    toStranger: undefined,
  }),
  asked: stream<string>(),
} satisfies Family;

/** What the user has typed and neither sent nor saved, as one text for each account; the empty text removes it. */
export const keptTextChannels = {
  read: request(text, unchecked<string | null>(), { toStranger: null }),
  write: request(defineCodec(record({ accountId: textValue(), text: textValue(BRIDGE_DETAIL_MAXIMUM) })), nothing, {
    toStranger: undefined,
  }),
} satisfies Family;
