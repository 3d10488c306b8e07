import { createHub } from '#pages/client/hub.ts';

/** What the service tells at once of payments, plan, credits and credential. */
export const subscriptionHub = createHub('/api/signalr-hubs/subscription');
