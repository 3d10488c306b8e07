type Runtime = 'always' | 'local-cli-chat' | 'local-connectors';

interface RouteSkinCoverage {
  readonly path: string;
  readonly names: readonly string[];
  /** When the route's pages exist. */
  readonly runtime: Runtime;
  /** What the dark skin covers there: canvas, text, panels, inputs and the variables of the control kit. */
  readonly darkBaseline: 'canvas-text-panel-input-vendor';
  readonly excluded?: string;
}

const route = (
  path: string,
  names: readonly string[],
  runtime: Runtime = 'always',
  excluded?: string,
): RouteSkinCoverage =>
  Object.freeze({
    path,
    names,
    runtime,
    darkBaseline: 'canvas-text-panel-input-vendor',
    ...(excluded && { excluded }),
  });

/** The screens to look at in both skins. */
export const routeSkinCoverage: readonly RouteSkinCoverage[] = Object.freeze([
  route('/', ['redirect']),
  route('/login', ['login']),
  route('/auth/callback/google', ['google-oauth-callback']),
  route('/auth/callback/wechat', ['wechat-oauth-callback']),
  route('/setup', ['setup']),
  route('/local-cli-chat', ['local-cli-chat', 'local-cli-chat-unsupported'], 'local-cli-chat'),
  route('/local-cli-skills', ['local-cli-skills', 'local-cli-skills-unsupported'], 'local-cli-chat'),
  route('/local-cli-plugins', ['local-cli-plugins', 'local-cli-plugins-unsupported'], 'local-cli-chat'),
  route('/plugins', ['plugins'], 'local-connectors', 'redirects to /workspace when connectors runtime is unavailable'),
  route('/workspace', ['workspace-home']),
  route('/workspace/guide', ['guide']),
  route('/workspace/channels', ['channels', 'channel', 'channel-thread']),
  route('/workspace/devices', ['device-manage']),
  route('/workspace/agents', ['agents', 'agent-manage']),
  route('/workspace/audit-log', ['audit-log']),
  route('/workspace/memory', ['memory']),
  route('/workspace/workspace', ['workspace-settings']),
  route('/workspace/settings/profile', ['profile-edit']),
  route('/workspace/subscription', ['subscription']),
  route('/workspace/subscription/payment-history', ['payment-history']),
  route('/workspace/settings', ['settings']),
  route('/workspace/settings/model-providers', ['model-providers']),
]);

/** What people see without a skin. */
export const skinCoverageExclusions = Object.freeze([
  { path: 'frontend/packages/app-admin', reason: 'independent data-theme dark system' },
  { path: 'src/main/oauth-loopback', reason: 'standalone main-process OAuth/payment HTML without SkinRuntime' },
]);
