import { readText } from '../kit/download.ts';
import { jsonIn } from '../kit/json.ts';

export type DaemonAnswer =
  /** No daemon, no connection, or no answer in time. */
  | { kind: 'unavailable' }
  /** Any status, with a body that is JSON. */
  | { kind: 'response'; status: number; body: unknown }
  /** An answer whose body is not JSON, or breaks off. */
  | { kind: 'protocol_error'; status: number };

/** Where the daemon answers, and what it asks of those who want more than its health. */
export interface DaemonAddress {
  port: number;
  token?: string;
}

export interface DaemonRequest {
  /** Without one the request is a GET. */
  body?: object;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export type AskDaemon = (address: DaemonAddress, path: string, request?: DaemonRequest) => Promise<DaemonAnswer>;

/** Asks the local daemon. Never fails. */
export const askDaemon: AskDaemon = async ({ port, token }, path, { body, timeoutMs = 3000, signal } = {}) => {
  if (!port) return { kind: 'unavailable' };
  const deadline = AbortSignal.timeout(timeoutMs);
  try {
    const response = await fetch(`http://127.0.0.1:${port}${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
      body: body && JSON.stringify(body),
      redirect: 'manual',
      signal: signal ? AbortSignal.any([deadline, signal]) : deadline,
    });
    const { status } = response;
    const value = jsonIn(await readText(response).catch(() => ''));
    return value === undefined ? { kind: 'protocol_error', status } : { kind: 'response', status, body: value };
  } catch {
    return { kind: 'unavailable' };
  }
};
