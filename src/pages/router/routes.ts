/*
 * Builds the route table once, while the module loads. What the bridge of the page offers at that
 * moment decides which of two sets of local pages is used and whether `/plugins` has a screen of
 * its own; a bridge that came later would change nothing. Routes state their demands in `meta`,
 * and the guard of the router acts on them. `/` and `/login` only redirect to `/local-cli-chat`, a
 * path that both sets contain.
 */
import type { RouteRecordRaw } from 'vue-router';
import { pageBridge } from '#pages/platform/index.ts';
import LocalCliChatView from '#pages/views/local-cli/LocalCliChatView.vue';
import LocalCliWorkspaceView from '#pages/views/local-cli/LocalCliWorkspaceView.vue';

/**
 * Both marks can only be `true` or absent, so a route is opened to everybody by leaving the mark
 * out, not by `false`.
 */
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

/**
 * Without `as const` the value would widen to `boolean`, which `RouteMeta` does not accept.
 */
const requiresAuth = { requiresAuth: true } as const;

const localCliChatUnsupported = () => import('#pages/local-cli-chat/LocalCliChatUnsupportedView.vue');

/**
 * Both sets serve the same three paths, but under different names: a navigation to the name
 * `local-cli-chat` works only with the bridge. The children have absolute paths and are still
 * drawn inside `LocalCliWorkspaceView`; the redirect of the parent applies to `/local-cli` alone.
 */
const localWorkbench: RouteRecordRaw[] = hasLocalCliChatBridge
  ? [
      {
        path: '/local-cli',
        component: LocalCliWorkspaceView,
        redirect: '/local-cli-chat',
        children: [
          {
            path: '/local-cli-chat',
            name: 'local-cli-chat',
            component: LocalCliChatView,
          },
          {
            path: '/local-cli-plugins',
            name: 'local-cli-plugins',
            component: () => import('#pages/views/plugins/LocalCliPluginView.vue'),
          },
          {
            path: '/local-cli-skills',
            name: 'local-cli-skills',
            // With both marks a signed-out visitor lands in the chat with the login dialog open,
            // instead of being sent to `login`.
            component: () => import('#pages/views/skills/LocalCliSkillManagementView.vue'),
            meta: { requiresAuth: true, localCliSkills: true },
          },
        ],
      },
    ]
  : [
      { path: '/local-cli-chat', name: 'local-cli-chat-unsupported', component: localCliChatUnsupported },
      { path: '/local-cli-plugins', name: 'local-cli-plugins-unsupported', component: localCliChatUnsupported },
      {
        path: '/local-cli-skills',
        name: 'local-cli-skills-unsupported',
        // Has no `meta`, so this notice is shown without a sign-in.
        component: () => import('#pages/views/skills/LocalCliSkillUnsupportedView.vue'),
      },
    ];

/**
 * One loader for three paths, which differ only in their parameters: none, a channel, or a channel
 * and a thread.
 */
const channel = () => import('#pages/views/workspace/ChannelView.vue');

/** Each page brings its own `ui-main`, and whatever stands before it. */
const workspace: RouteRecordRaw[] = [
  { path: '', name: 'workspace-home', redirect: '/local-cli-chat' },
  { path: 'guide', name: 'guide', component: () => import('#pages/views/workspace/GuideView.vue') },
  { path: 'channels', name: 'channels', component: channel },
  { path: 'channels/:channelId', name: 'channel', component: channel },
  { path: 'channels/:channelId/threads/:threadId', name: 'channel-thread', component: channel },
  {
    path: 'agents',
    name: 'agents',
    component: () => import('#pages/views/workspace/AgentsView.vue'),
    meta: requiresAuth,
  },
  {
    path: 'agents/manage',
    name: 'agent-manage',
    component: () => import('#pages/views/workspace/AgentManageView.vue'),
    meta: requiresAuth,
  },
  {
    path: 'settings',
    // `to.meta` joins the marks of parent and child, so the pages below need a sign-in without
    // saying so. The parent has no name because its empty child answers for `/workspace/settings`.
    component: () => import('#pages/views/setting/SettingsPage.vue'),
    meta: requiresAuth,
    children: [
      { path: '', name: 'settings', component: () => import('#pages/views/setting/SettingsView.vue') },
      {
        path: 'profile',
        name: 'profile-edit',
        component: () => import('#pages/views/profile/ProfileEditView.vue'),
      },
      {
        path: 'model-providers',
        name: 'model-providers',
        component: () => import('#pages/views/setting/ModelProvidersView.vue'),
      },
    ],
  },
  {
    path: 'devices',
    name: 'device-manage',
    component: () => import('#pages/views/workspace/DeviceManageView.vue'),
    meta: requiresAuth,
  },
  {
    path: 'workspace',
    name: 'workspace-settings',
    // Paths without a leading slash are appended to the parent's, which makes this one
    // `/workspace/workspace`.
    component: () => import('#pages/views/workspace/WorkspaceSettingsView.vue'),
    meta: requiresAuth,
  },
  {
    path: 'audit-log',
    name: 'audit-log',
    component: () => import('#pages/views/workspace/AuditLogView.vue'),
    meta: requiresAuth,
  },
  {
    path: 'memory',
    name: 'memory',
    component: () => import('#pages/views/workspace/MemoryView.vue'),
    meta: requiresAuth,
  },
  {
    path: 'subscription',
    name: 'subscription',
    component: () => import('#pages/views/subscription/SubscriptionView.vue'),
    meta: requiresAuth,
  },
  {
    path: 'subscription/payment-history',
    name: 'payment-history',
    component: () => import('#pages/views/subscription/PaymentHistoryView.vue'),
    meta: requiresAuth,
  },
];

/** Each screen is loaded when its route is first entered. */
export const routes: RouteRecordRaw[] = [
  { path: '/', redirect: '/local-cli-chat' },
  /** Signing in happens over the page. */
  { path: '/login', name: 'login', redirect: '/local-cli-chat' },
  {
    path: '/auth/callback/google',
    name: 'google-oauth-callback',
    // Reached while nobody is signed in yet, so it must not require a sign-in. The provider comes
    // as a prop, as both callbacks share one view.
    component: () => import('#pages/views/sign-in/OAuthCallbackView.vue'),
    props: { provider: 'google' },
  },
  {
    path: '/auth/callback/wechat',
    name: 'wechat-oauth-callback',
    component: () => import('#pages/views/sign-in/OAuthCallbackView.vue'),
    props: { provider: 'wechat' },
  },
  {
    path: '/setup',
    name: 'setup',
    component: () => import('#pages/views/sign-in/SetupView.vue'),
    meta: requiresAuth,
  },
  ...localWorkbench,
  varlune?.connectors
    ? {
        path: '/plugins',
        name: 'plugins',
        // Without connectors the name `plugins` does not exist, and the path goes to `/workspace`,
        // whose empty child redirects on to `/local-cli-chat`.
        component: () => import('#pages/views/plugins/PluginsView.vue'),
        meta: requiresAuth,
      }
    : { path: '/plugins', redirect: '/workspace' },
  { path: '/workspace', component: () => import('#pages/views/workspace/WorkspaceView.vue'), children: workspace },
];
