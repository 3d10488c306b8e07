/*
 * Builds a small set of ports over a fake host's bridge, on which a chat page can run in a test. A
 * test can spread the result and put its own sign-in generation, clock, frames or kept texts in
 * place.
 */
import { systemClock } from '#app-shared/base/clock.ts';
import type { ChatPorts } from '../bridge-calls.ts';
import type { FakeHost } from './fake-host.ts';

/** A signed-in user, no catalog of models, and text that is shown at once. */
export const quietPorts = (host: FakeHost, userId = 'user') =>
  ({
    getBridge: () => ({ supported: true, api: host.bridge }),
    signIn: {
      isAuthenticated: true,
      userId,
      refreshToken: null,
      localCliAuthenticationGeneration: 1,
      localCliAuthenticationErrorCode: null,
      ensureLocalCliAuthentication: async () => true,
    },
    catalog: {
      supported: false,
      snapshot: null,
      error: null,
      initialize: async () => false,
      synchronizeOfficialModelCatalog: async () => true,
    },
    clock: systemClock,
    kept: { texts: new Map(), files: new Map(), readings: 0, keep() {}, keepFiles() {} },
    // Calling `request` runs the task within that same call, without waiting for a frame.
    createFrames: (task) => ({ request: task }),
  }) satisfies ChatPorts;
