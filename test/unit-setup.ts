import { vi } from 'vitest';

// On a busy machine a process may take much longer to start than the second that vitest waits by itself.
const PATIENCE_MS = 60_000;
const { waitFor, waitUntil } = vi;
const patient = (options: Parameters<typeof waitFor>[1]) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (callback, options) => waitFor(callback, patient(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options));
