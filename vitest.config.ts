import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';

/** No test may fall because the machine is busy. */
const patience = { poll: { timeout: 60_000 } };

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
          testTimeout: 120_000,
          expect: patience,
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['test/**/*.test.ts'],
          globalSetup: ['test/installed-agents.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          maxWorkers: 4,
          expect: patience,
        },
      },
    ],
  },
});
