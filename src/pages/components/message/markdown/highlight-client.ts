import { onAccountEnd } from '#pages/kit/account-scope.ts';
import { MarkdownHighlightClient } from './markdown-highlight-client.ts';

/** The one of this page. */
export const highlightClient = new MarkdownHighlightClient({
  create: () =>
    new Worker(new URL('../../../workers/localCliMarkdownHighlight.worker.ts', import.meta.url), {
      type: 'module',
      name: 'local-cli-markdown-highlight',
    }),
});
onAccountEnd(() => highlightClient.forget());
