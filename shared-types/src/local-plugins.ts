/** The records of the local plugins: programs of the service's catalog that run on this computer as MCP servers. */
import { booleanValue, defineCodec, identifierValue, record, refuse, textValue } from './codec.ts';
import type { Infer, Validator } from './codec.ts';
import { listed, stepwise, together, wholeNumber } from './extension-values.ts';
import { filled, filledRecord } from './record-rules.ts';

/**
 * Both the type below and the check of an error's code are drawn from this list, so a code added
 * here is known to both. A code that is not listed makes the record around it unreadable.
 */
export const localPluginErrorCodes = [
  'local_plugin_auth_required',
  'local_plugin_catalog_unavailable',
  'local_plugin_unsupported_platform',
  'local_plugin_no_compatible_package',
  'local_plugin_operation_in_progress',
  'local_plugin_disable_required',
  'local_plugin_download_failed',
  'local_plugin_hash_mismatch',
  'local_plugin_package_invalid',
  'local_plugin_entry_missing',
  'local_plugin_state_corrupt',
  'local_plugin_current_invalid',
  'local_plugin_replace_failed',
  'local_plugin_remove_failed',
  'local_plugin_mcp_reload_failed',
  'local_plugin_stop_timeout',
] as const;
export type LocalPluginErrorCode = (typeof localPluginErrorCodes)[number];

/**
 * One lowercase letter or digit, then up to 79 more characters that may also be dots, underscores
 * or hyphens: "notes" and "a.b-1" pass, while "-a", "My-Plugin" and the empty string do not. The
 * anchors make the pattern cover the whole text.
 */
export const isLocalPluginId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9][a-z0-9._-]{0,79}$/.test(value);

/**
 * Makes a validator of the guard, so that a bad id is refused with its place in the record, such
 * as "$.pluginId".
 */
const pluginId: Validator<string> = (value) => (isLocalPluginId(value) ? value : refuse('invalid local plugin id'));
const operationId = identifierValue(128);
const version = identifierValue(128);
const boolean = booleanValue();

// ---- State ----

const localPluginErrorInfo = record({
  code: listed(localPluginErrorCodes, 'invalid local plugin error'),
  retryable: boolean,
  message: textValue(512),
});
export interface LocalPluginErrorInfo extends Infer<typeof localPluginErrorInfo> {}

/**
 * The operation id and the error may be left out, but not be present as undefined. Neither is tied
 * to the status: a failed operation without an error is accepted.
 */
const localPluginOperationState = filledRecord({
  status: listed(
    [
      'idle',
      'installing',
      'enabling',
      'disabling',
      'stopping_runtime',
      'updating',
      'uninstalling',
      'succeeded',
      'failed',
    ],
    'invalid operation status',
  ),
  operationId: filled(operationId),
  error: filled(localPluginErrorInfo),
});
export interface LocalPluginOperationState extends Infer<typeof localPluginOperationState> {}
export type LocalPluginOperationStatus = LocalPluginOperationState['status'];

/**
 * The groups are checked in turn, so with several faults the earliest group decides the message: a
 * bad installStatus is told before a bad pluginId. The two flags are checked together and their
 * fault is told for the whole record, as "$: expected boolean", without the member's name. An
 * iconUrl may be absent or null, but not empty.
 */
export const localPluginStateCodec = defineCodec(
  stepwise(
    {
      catalogStatus: listed(
        [
          'available',
          'not_published',
          'unsupported_platform',
          'no_compatible_package',
          'catalog_unavailable',
          'requires_plan',
          'disabled_by_policy',
        ],
        'invalid catalog status',
      ),
      installStatus: listed(['not_installed', 'installed', 'invalid_install'], 'invalid install status'),
      effectiveContribution: listed(
        ['none', 'ready', 'suppressed_for_operation', 'blocked_invalid_install', 'blocked_catalog', 'blocked_error'],
        'invalid contribution status',
      ),
    },
    together('expected boolean', { accountEnabled: boolean, hasUpdate: boolean }),
    {
      revision: wholeNumber(0, 'expected non-negative integer'),
      pluginId,
      displayName: identifierValue(100),
      description: textValue(2000),
      iconUrl: filled((value) => (value === null ? null : identifierValue(2048)(value))),
      currentVersion: filled(version),
      latestVersion: filled(version),
      operation: localPluginOperationState,
      error: filled(localPluginErrorInfo),
    },
  ),
);
export interface LocalPluginState extends Infer<typeof localPluginStateCodec> {}
/**
 * Derived from the codec, so a status added to its list above reaches these types without a second
 * edit.
 */
export type LocalPluginCatalogStatus = LocalPluginState['catalogStatus'];
export type LocalPluginInstallStatus = LocalPluginState['installStatus'];
export type LocalPluginContributionStatus = LocalPluginState['effectiveContribution'];

// ---- Requests ----

export const localPluginIdInputCodec = defineCodec(record({ pluginId }));
/**
 * Here the operation id is required, whereas the state of an operation may lack it.
 */
export const localPluginOperationInputCodec = defineCodec(record({ pluginId, operationId }));
export const localPluginEnabledInputCodec = defineCodec(record({ enabled: boolean, pluginId, operationId }));
