import type { CredentialContext } from '../authentication/index.ts';
import type { SubmitMessageOptions } from '../interaction/submit-message.ts';
import type { SupplierSelectionPort } from './supplier-selection-port.ts';

export interface MessageTelemetryOptions {
  /** The service's REST base, "/api/app" included. */
  readonly apiBase: string;
  readonly fetch: typeof fetch;
  readonly suppliers: Pick<SupplierSelectionPort, 'getSupplierKind'>;
  /** Of the page that the main window shows. */
  currentAccountContext(): CredentialContext | undefined;
}

type SentMessage = Parameters<SubmitMessageOptions['recordMessageSent']>[0];

const TIME_LIMIT_MS = 30_000;

/** Tells the online service which model a message went to, and nothing of the message. */
export class MessageTelemetry {
  readonly #options: MessageTelemetryOptions;

  constructor(options: MessageTelemetryOptions) {
    this.#options = options;
  }

  readonly recordMessageSent = (message: SentMessage): void => void this.#report(message).catch(() => {});

  /** Messages of paired browsers come from no page of this computer and are not told. */
  async #report({ vendorType, selection, occurredAt, windowId, authorization: lease }: SentMessage): Promise<void> {
    const { apiBase, fetch, suppliers, currentAccountContext } = this.#options;
    const signedIn = currentAccountContext();
    if (windowId === undefined || !lease?.assertCurrent() || signedIn?.authEpoch !== lease.authEpoch) return;
    const modelSource = await suppliers.getSupplierKind({ vendorType, selection });
    if (!modelSource) return;
    const properties = { vendorType, modelSource, modelId: selection.modelId };
    const response = await fetch(`${apiBase}/telemetry/events`, {
      method: 'POST',
      headers: { authorization: `Bearer ${signedIn.accessToken}`, 'content-type': 'application/json' },
      body: JSON.stringify({ eventName: 'local_cli_message_sent', occurredAt, properties }),
      redirect: 'error',
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    });
    await response.body?.cancel();
  }
}
