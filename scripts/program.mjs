// The program on the pinned runtime, which keeps what it makes of the files for the next start.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

enableCompileCache(join(import.meta.dirname, '../dist/compile-cache'));
await import('../dist/host/program.js');
