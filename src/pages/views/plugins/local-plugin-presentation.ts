/*
 * Turns the state of a local plugin into what the page shows of it: whether it is listed, which
 * buttons it has and which status it bears. Everything is computed from the given state, and
 * nothing is kept between calls. Buttons and status draw on the same table of running operations
 * and the same test for a broken installation, so that they tell the same story.
 */
import type {
  LocalPluginErrorCode,
  LocalPluginOperationStatus,
  LocalPluginState,
} from '#shared-types/local-plugins.ts';
import type { MessageKey } from '#pages/messages/locale.ts';
import type { LocalPluginAction } from '#pages/stores/local-plugins/local-plugins.ts';

export interface LocalPluginStatus {
  readonly key: MessageKey;
  /** For a state that keeps the plugin from being used. */
  readonly tone?: 'wait' | 'bad';
}

export interface LocalPluginActionEntry {
  readonly id: LocalPluginAction;
  /**
   * True for the loading button as well, since nothing can be pressed while an operation runs.
   */
  readonly disabled: boolean;
  readonly loading: boolean;
}

/** What an operation of the host's is called, and the button that shows it. */
const running: Partial<Record<LocalPluginOperationStatus, readonly [MessageKey, LocalPluginAction]>> = {
  installing: ['localPlugins.status.installing', 'install'],
  enabling: ['localPlugins.status.enabling', 'enable'],
  disabling: ['localPlugins.status.disabling', 'disable'],
  stopping_runtime: ['localPlugins.status.stoppingRuntime', 'update'],
  updating: ['localPlugins.status.updating', 'update'],
  uninstalling: ['localPlugins.status.uninstalling', 'uninstall'],
};

const everything: readonly LocalPluginAction[] = ['install', 'enable', 'disable', 'update', 'uninstall'];

/** What makes no sense after a failure. */
const hindered: Partial<Record<LocalPluginErrorCode, readonly LocalPluginAction[]>> = {
  local_plugin_auth_required: everything,
  local_plugin_operation_in_progress: everything,
  local_plugin_state_corrupt: ['enable', 'disable'],
  local_plugin_current_invalid: ['enable', 'disable'],
  local_plugin_entry_missing: ['enable', 'disable'],
  local_plugin_catalog_unavailable: ['install', 'update'],
  local_plugin_unsupported_platform: ['install', 'update', 'enable'],
  local_plugin_no_compatible_package: ['install', 'update', 'enable'],
};

/** A withdrawn plugin is shown as long as somebody uses it. */
export const isVisible = ({ catalogStatus, installStatus, accountEnabled }: LocalPluginState): boolean =>
  catalogStatus !== 'not_published' || (installStatus === 'installed' && accountEnabled);

/**
 * The error of the latest operation goes before the one that belongs to the plugin itself.
 */
const errorCodeOf = ({ operation, error }: LocalPluginState) => (operation.error ?? error)?.code;

/**
 * An installation can be known as broken from its status or only from an error code; either is
 * enough.
 */
const isInvalid = (state: LocalPluginState): boolean =>
  state.installStatus === 'invalid_install' ||
  ['local_plugin_current_invalid', 'local_plugin_entry_missing'].includes(errorCodeOf(state) ?? '');

export function localPluginActions(state: LocalPluginState, pending?: LocalPluginAction): LocalPluginActionEntry[] {
  const code = errorCodeOf(state);
  // An action that the page has just started goes before what the host reports, so the button
  // reacts before the host's state has changed.
  const loading = pending ?? running[state.operation.status]?.[1];
  const isBusy = loading !== undefined || code === 'local_plugin_operation_in_progress';
  const offered = offeredActions(state);
  // The running action needs a button even if the state does not offer it. An enabled plugin
  // without an update whose runtime is being stopped offers only 'disable'; 'update' is added and
  // shown as loading, and both are disabled.
  if (loading && !offered.includes(loading)) offered.push(loading);
  // Refused actions stay visible but disabled. With an unavailable catalog, for example, 'update'
  // is blocked while 'disable' still works.
  const refused = (code && hindered[code]) ?? [];
  return offered.map((id) => ({ id, disabled: isBusy || refused.includes(id), loading: id === loading }));
}

function offeredActions(state: LocalPluginState): LocalPluginAction[] {
  const { catalogStatus, installStatus, accountEnabled, hasUpdate } = state;
  const isAvailable = catalogStatus === 'available';
  const isMissing = installStatus === 'not_installed';
  const actions: LocalPluginAction[] = [];
  // A broken installation is offered 'install' as its repair, in place of enabling or disabling.
  if (isMissing || isInvalid(state)) {
    if (isAvailable) actions.push('install');
  } else if (accountEnabled) actions.push('disable');
  else if (isAvailable) actions.push('enable');
  if (isAvailable && hasUpdate && !isMissing) actions.push('update');
  // An enabled plugin has to be disabled before it can be uninstalled. A broken, disabled one with
  // an update in an available catalog gets 'install', 'update' and 'uninstall'.
  if (!isMissing && !accountEnabled) actions.push('uninstall');
  return actions;
}

/**
 * The states 'available' and 'catalog_unavailable' have no entry, so localPluginStatus goes on to
 * its later checks for them.
 */
const catalogProblems: Partial<Record<LocalPluginState['catalogStatus'], LocalPluginStatus>> = {
  not_published: { key: 'localPlugins.status.notPublished' },
  unsupported_platform: { key: 'localPlugins.status.unsupportedPlatform', tone: 'wait' },
  no_compatible_package: { key: 'localPlugins.status.noCompatiblePackage', tone: 'wait' },
  requires_plan: { key: 'localPlugins.status.requiresPlan', tone: 'wait' },
  disabled_by_policy: { key: 'localPlugins.status.disabledByPolicy', tone: 'bad' },
};

const invalidInstall: LocalPluginStatus = { key: 'localPlugins.status.invalidInstall', tone: 'bad' };
const enabled: LocalPluginStatus = { key: 'localPlugins.status.enabled' };

/**
 * The first match wins, so the order of the checks is the order of importance: a running
 * operation, a broken installation, the catalog, and last the plain installed and enabled states.
 */
export function localPluginStatus(state: LocalPluginState): LocalPluginStatus {
  const { catalogStatus, installStatus, accountEnabled, effectiveContribution: contribution, operation } = state;
  const [runningKey] = running[operation.status] ?? [];
  const hasFailed = operation.status === 'failed';
  if (runningKey) return { key: runningKey };
  // After a failed operation a blocked contribution is no longer taken as the reason, here and in
  // the checks below; a broken installation still counts.
  if (isInvalid(state) || (contribution === 'blocked_invalid_install' && !hasFailed)) return invalidInstall;
  if (contribution === 'blocked_catalog' && !hasFailed) {
    return { key: 'localPlugins.status.blockedCatalog', tone: 'wait' };
  }
  const isUsed = installStatus === 'installed' && accountEnabled;
  // Has to come before the table of catalog problems, which would otherwise call a withdrawn
  // plugin that still works not published.
  if (catalogStatus === 'not_published' && isUsed && contribution === 'ready') return enabled;
  const catalogProblem = catalogProblems[catalogStatus];
  if (catalogProblem) return catalogProblem;
  // An unreachable catalog matters only to somebody who has yet to install; an installed plugin
  // goes on to show whether it is enabled.
  if (installStatus !== 'installed' && catalogStatus === 'catalog_unavailable') {
    return { key: 'localPlugins.status.catalogUnavailable', tone: 'wait' };
  }
  if (contribution === 'blocked_error' && !hasFailed && catalogStatus === 'available') {
    return { key: 'localPlugins.status.unavailable', tone: 'bad' };
  }
  if (installStatus !== 'installed') return { key: 'localPlugins.status.notInstalled' };
  return accountEnabled ? enabled : { key: 'localPlugins.status.disabled' };
}
