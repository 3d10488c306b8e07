import { showFirstComposer } from './first-composer.ts';
import { readStored, writeStored } from './kit/page-storage.ts';

await showFirstComposer().catch(console.warn);
// Without it the router begins with an exception, and the browser looks up its place in the whole script.
const scroll = 'vue-router:scroll';
if (readStored(scroll, 'page') === null) writeStored(scroll, '{}', 'page');
await import('./start.ts');
