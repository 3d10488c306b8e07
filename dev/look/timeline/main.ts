/* oxlint-disable no-restricted-imports -- this page shows the program's own components */
import { createPinia } from 'pinia';
import { createApp, h, ref } from 'vue';
import '#pages/styles/index.css';
import type { InteractionRequest } from '#shared-types/local-cli-chat/codecs.ts';
import { useAuthStore } from '#pages/auth/index.ts';
import { LocalCliHistoryTimeline, LocalCliInteractionPanel } from '#pages/components/agent/timeline/index.ts';
import { useLocalCliChatStore } from '#pages/local-cli-chat/index.ts';
import { FakeHost } from '#pages/local-cli-chat/testing/fake-host.ts';
import { setPlatformAdapter, type PlatformAdapter } from '#pages/platform/index.ts';
import { applyInitialSkin, install } from '#pages/skins/index.ts';
import { drawn, everything, long } from './sample.ts';

/** The service signs everybody in. */
const token = `head.${btoa(JSON.stringify({ sub: 'user' }))}.`;
window.fetch = async () => Response.json({ access_token: token, refresh_token: 'refresh', expires_in: 3600 });

const host = new FakeHost();
setPlatformAdapter({ localCliChat: host.bridge, remoteAccess: {} } as unknown as PlatformAdapter);
const svg =
  '<svg xmlns="http://www.w3.org/2000/svg" width="480" height="270"><rect width="480" height="270" fill="#8ab"/></svg>';
host.answers.readLocalImage = () => ({
  ok: true,
  data: { status: 'available', mimeType: 'image/svg+xml', bytes: new TextEncoder().encode(svg) },
});

const requests: InteractionRequest[] = [
  {
    interactionId: 'permission',
    kind: 'permission',
    subject: 'command_execution',
    scopes: ['once', 'session'],
    reason: 'The integration tests need the test database, which is not running.',
    command: 'docker compose up -d postgres-test',
    workingDirectory: '~/code/harbor-api',
  },
  {
    interactionId: 'question',
    kind: 'question',
    prompt: '',
    questions: [
      {
        questionId: 'database',
        header: 'Database',
        prompt: 'Which database should the tests use?',
        secret: false,
        options: [
          { value: 'postgres', label: 'Postgres', description: 'The one of production' },
          { value: 'sqlite', label: 'SQLite' },
        ],
      },
      { questionId: 'password', prompt: 'Its password', secret: true },
    ],
  },
  { interactionId: 'plan', kind: 'confirmation', subject: 'plan_exit', title: '', prompt: '' },
  { interactionId: 'server', kind: 'mcp_elicitation', serverName: 'Tracker', prompt: 'May I close issue 12?' },
];

await applyInitialSkin();
const request = ref<InteractionRequest>();
/** While messages are chosen for a picture. */
const chosen = ref<readonly string[]>();
const toggle = (blockId: string): void => {
  const others = chosen.value?.filter((id) => id !== blockId) ?? [];
  chosen.value = others.length === chosen.value?.length ? [...others, blockId] : others;
};
const app = createApp(() =>
  h('main', { style: 'display: flex; flex-direction: column; height: 100vh' }, [
    h(LocalCliHistoryTimeline, {
      creditsExhaustedGuidanceEnabled: true,
      creditGuidancePlanName: 'Pro',
      shareMode: chosen.value !== undefined,
      shareSelectedBlockIds: chosen.value,
      onShareConversation: (blockId: string) => (chosen.value = [blockId]),
      onToggleShareBlock: toggle,
    }),
    request.value &&
      h('div', { class: 'ui-col ui-bench' }, [
        h(LocalCliInteractionPanel, { request: request.value, key: request.value.interactionId }),
      ]),
  ]),
);
app.use(createPinia());
install(app);
await useAuthStore().loginWithOtp('user@example.com', '123456');
const chat = useLocalCliChatStore();
const sessions = {
  drawn: host.addSession('drawn', drawn),
  everything: host.addSession('everything', everything),
  long: host.addSession('long', long(2500)),
  empty: host.addSession('empty'),
};
await chat.initialize();
app.mount('#app');

const nextFrame = () => new Promise(requestAnimationFrame);

/** Longer than a reader takes to come to rest and things take to unfold. The page sees it pass, however busy it is. */
async function moment(): Promise<void> {
  await nextFrame();
  await new Promise((resolve) => setTimeout(resolve, 400));
  await nextFrame();
}

const page = {
  host,
  chat,
  sessions,
  open: (name: keyof typeof sessions) => chat.selectSession({ session: sessions[name].ref }),
  nextFrame,
  moment,
  /** Settles when all that is new has been drawn and has found its height. */
  async rest(): Promise<void> {
    const view = document.querySelector('[role=region]')!;
    for (let known = -1; known !== view.scrollHeight; await moment()) known = view.scrollHeight;
  },
  /** Shows one of the agent's requests. */
  ask: (place: number): void => void (request.value = requests[place]),
};
export type ConversationPage = typeof page;
Object.assign(window, { conversation: page });
