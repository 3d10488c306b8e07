/* oxlint-disable no-restricted-imports -- this page shows the program's own components */
import { createPinia } from 'pinia';
import { createApp, h, nextTick, shallowRef } from 'vue';
import '#pages/styles/index.css';
import { LocalCliMarkdownContent } from '#pages/components/message/markdown/index.ts';
import { createFrameScheduler } from '#pages/kit/frame-scheduler.ts';
import { applyInitialSkin, install } from '#pages/skins/index.ts';
import { diagram, sample } from './sample.ts';

const INCREMENTS_A_SECOND = 200;

const part = shallowRef({ source: sample + diagram, partKey: 'sample', streaming: false });

await applyInitialSkin();
const app = createApp(() =>
  h('div', { id: 'scroll', style: 'height: 100vh; overflow: auto' }, [
    h('div', { class: 'ui-col ui-turns' }, [h(LocalCliMarkdownContent, { ...part.value, mode: 'assistant' })]),
  ]),
);
app.use(createPinia());
install(app);
app.mount('#app');

/** Lets a text stream in as the store passes it on: once a frame. Answers the lengths of all frames meanwhile. */
async function stream(text: string, increment: number): Promise<number[]> {
  const partKey = crypto.randomUUID();
  const scroll = document.getElementById('scroll')!;
  const frames: number[] = [];
  let length = 0;
  const draw = createFrameScheduler(() => {
    part.value = { source: text.slice(0, length), partKey, streaming: length < text.length };
    void nextTick(() => (scroll.scrollTop = scroll.scrollHeight));
  });
  const start = performance.now();
  let latest = start;
  while (length < text.length) {
    const now = await new Promise(requestAnimationFrame);
    frames.push(now - latest);
    latest = now;
    length = Math.min(Math.floor(((now - start) / 1000) * INCREMENTS_A_SECOND) * increment, text.length);
    draw.request();
  }
  return frames;
}

const show = (source: string): void => {
  part.value = { source, partKey: crypto.randomUUID(), streaming: false };
};

declare global {
  interface Window {
    /** For whoever drives the page. */
    markdown: { stream: typeof stream; show: typeof show };
  }
}
window.markdown = { stream, show };
