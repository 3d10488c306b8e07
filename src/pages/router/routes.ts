import type { RouteComponent, RouteRecordRaw } from 'vue-router';
import { pageBridge } from '#pages/platform/index.ts';

declare module 'vue-router' {
  interface RouteMeta {
    /** Only for a signed-in user. */
    requiresAuth?: true;
    /** The skills page, whose place in the local chat stays open to everybody. */
    localCliSkills?: true;
  }
}

const { varlune } = pageBridge();
export const hasLocalCliChatBridge = varlune?.localCliChat !== undefined;
const hasConnectorsBridge = varlune?.connectors !== undefined;

const requiresAuth = { requiresAuth: true } as const;

/** Every screen of the pages, by the name of its file; loaded when a route first shows it. */
const screens = new Map(
  Object.entries(import.meta.glob<RouteComponent>(['../**/*View.vue', '!../components/**'], { import: 'default' })).map(
    ([path, load]) => [path.slice(path.lastIndexOf('/') + 1, -'.vue'.length), load],
  ),
);

interface Screen {
  readonly path: string;
  readonly view: string;
  readonly name?: string;
  readonly meta?: RouteRecordRaw['meta'];
  readonly redirect?: string;
  readonly children?: RouteRecordRaw[];
}
const screen = ({ view, ...route }: Screen): RouteRecordRaw[] => {
  const component = screens.get(view);
  return component ? [{ ...route, component } as RouteRecordRaw] : [];
};

const localWorkbench: RouteRecordRaw[] = hasLocalCliChatBridge
  ? screen({
      path: '/local-cli',
      view: 'LocalCliWorkspaceView',
      redirect: '/local-cli-chat',
      children: [
        ...screen({ path: '/local-cli-chat', name: 'local-cli-chat', view: 'LocalCliChatView' }),
        ...screen({
          path: '/local-cli-skills',
          name: 'local-cli-skills',
          view: 'LocalCliSkillManagementView',
          meta: { ...requiresAuth, localCliSkills: true },
        }),
        ...screen({ path: '/local-cli-plugins', name: 'local-cli-plugins', view: 'LocalCliPluginView' }),
      ],
    })
  : [
      ...screen({
        path: '/local-cli-chat',
        name: 'local-cli-chat-unsupported',
        view: 'LocalCliChatUnsupportedView',
      }),
      ...screen({
        path: '/local-cli-skills',
        name: 'local-cli-skills-unsupported',
        view: 'LocalCliSkillUnsupportedView',
      }),
      ...screen({
        path: '/local-cli-plugins',
        name: 'local-cli-plugins-unsupported',
        view: 'LocalCliChatUnsupportedView',
      }),
    ];

const workspace = screen({
  path: '/workspace',
  view: 'WorkspaceView',
  children: [
    { path: '', name: 'workspace-home', redirect: '/local-cli-chat' },
    ...screen({ path: 'guide', name: 'guide', view: 'GuideView' }),
    ...screen({ path: 'channels', name: 'channels', view: 'ChannelView' }),
    ...screen({ path: 'channels/:channelId', name: 'channel', view: 'ChannelView' }),
    ...screen({ path: 'channels/:channelId/threads/:threadId', name: 'channel-thread', view: 'ChannelView' }),
    ...(
      [
        ['devices', 'device-manage', 'DeviceManageView'],
        ['agents', 'agents', 'AgentsView'],
        ['agents/manage', 'agent-manage', 'AgentManageView'],
        ['audit-log', 'audit-log', 'AuditLogView'],
        ['memory', 'memory', 'MemoryView'],
        ['workspace', 'workspace-settings', 'WorkspaceSettingsView'],
        ['settings/profile', 'profile-edit', 'ProfileEditView'],
        ['subscription', 'subscription', 'SubscriptionView'],
        ['subscription/payment-history', 'payment-history', 'PaymentHistoryView'],
        ['settings', 'settings', 'SettingsView'],
        ['settings/model-providers', 'model-providers', 'ModelProvidersView'],
      ] as const
    ).flatMap(([path, name, view]) => screen({ path, name, view, meta: requiresAuth })),
  ],
});

export const routes: RouteRecordRaw[] = [
  { path: '/', redirect: '/local-cli-chat' },
  /** Signing in happens over the page. */
  { path: '/login', name: 'login', redirect: '/local-cli-chat' },
  ...screen({ path: '/auth/callback/google', name: 'google-oauth-callback', view: 'GoogleOAuthCallbackView' }),
  ...screen({ path: '/auth/callback/wechat', name: 'wechat-oauth-callback', view: 'WeChatOAuthCallbackView' }),
  ...screen({ path: '/setup', name: 'setup', view: 'SetupView', meta: requiresAuth }),
  ...localWorkbench,
  ...(hasConnectorsBridge
    ? screen({ path: '/plugins', name: 'plugins', view: 'PluginsView', meta: requiresAuth })
    : [{ path: '/plugins', redirect: '/workspace' }]),
  ...workspace,
];
