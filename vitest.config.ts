/*
 * Splits the tests into a unit project and an end-to-end project, both with the same long time
 * limits.
 */
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

/** No test may fall because the machine is busy: these limits only end one that hangs. */
const patience = { testTimeout: 600_000, hookTimeout: 600_000, expect: { poll: { timeout: 120_000 } } };

const unitTests = ['shared-types', 'app-shared', 'src', 'programs', 'dev'].map((room) => `${room}/**/*.test.ts`);

export default defineConfig({
  test: {
    silent: 'passed-only',
    projects: [
      {
        plugins: [vue()],
        test: {
          name: 'unit',
          include: unitTests,
          setupFiles: ['test/unit-setup.ts'],
          ...patience,
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['test/**/*.test.ts'],
          globalSetup: ['test/installed-agents.ts'],
          ...patience,
          maxWorkers: 4,
        },
      },
    ],
  },
});
