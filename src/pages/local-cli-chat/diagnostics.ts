/*
 * Makes a function that sends events of the store to the host as records of level debug unless the
 * facts name another. Without a supported bridge nothing is sent, and a rejected call is
 * swallowed.
 */
import type { RendererDiagnostic } from '#shared-types/local-cli-chat/internal-codecs.ts';
import type { ChatPorts } from './bridge-calls.ts';

export type Diagnose = (event: string, facts?: Partial<Omit<RendererDiagnostic, 'event' | 'source'>>) => void;

/** What the developers hear of the store; nothing depends on it. */
export const createDiagnostics =
  (getBridge: ChatPorts['getBridge']): Diagnose =>
  (event, facts) => {
    const { supported, api } = getBridge();
    const record = { event: `local_cli_store_${event}`, source: 'store', level: 'debug', ...facts } as const;
    if (supported) void api.recordRendererDiagnostic(record).catch(() => {});
  };
