import { askService, type SignedInService } from '../authentication/index.ts';
import type { SubmitMessageOptions } from '../interaction/submit-message.ts';
import type { SupplierSelectionPort } from './supplier-selection-port.ts';

export interface MessageTelemetryOptions extends SignedInService {
  readonly suppliers: Pick<SupplierSelectionPort, 'getSupplierKind'>;
}

type SentMessage = Parameters<SubmitMessageOptions['recordMessageSent']>[0];

/** Tells the online service which model a message went to, and nothing of the message. */
export class MessageTelemetry {
  readonly #options: MessageTelemetryOptions;

  constructor(options: MessageTelemetryOptions) {
    this.#options = options;
  }

  readonly recordMessageSent = (message: SentMessage): void => void this.#report(message).catch(() => {});

  /** Messages of paired browsers come from no page of this computer and are not told. */
  async #report({ vendorType, selection, occurredAt, windowId, authorization: lease }: SentMessage): Promise<void> {
    if (windowId === undefined || !lease?.assertCurrent()) return;
    const modelSource = await this.#options.suppliers.getSupplierKind({ vendorType, selection });
    if (!modelSource) return;
    const properties = { vendorType, modelSource, modelId: selection.modelId };
    const body = JSON.stringify({ eventName: 'local_cli_message_sent', occurredAt, properties });
    await askService(this.#options, lease.authEpoch, 'telemetry/events', { method: 'POST', body });
  }
}
