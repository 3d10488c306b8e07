import { vi } from 'vitest';

// On a busy machine a process may take much longer to start than the second that vitest waits by itself.
const { waitFor } = vi;
vi.waitFor = (callback, options = 60_000) => waitFor(callback, options);
