import { jsonReply, type Reply } from '../kit/reply.ts';
import type { ReceivedRequest } from '../kit/stand-in-server.ts';
import type { AgentTurns } from './agent-turns.ts';
import type { Hubs } from './hubs.ts';
import type { Account } from './records/account.ts';

/** What a route can use. */
export interface ServiceCall {
  parameters: Record<string, string>;
  query: URLSearchParams;
  headers: ReceivedRequest['headers'];
  /** Of the service itself. */
  origin: string;
  modelsUrl: string;
  hubs: Hubs;
  agentTurns: AgentTurns;
  /** A page of the payment gateway. */
  paymentLink(payment: Payment): string;
}

/** Something to be paid, and what the service makes of it. */
export interface Payment {
  successUrl: string;
  cancelUrl: string;
  /** Not paid, not declined and not called off. */
  isOpen(): boolean;
  onPaid(): void;
  onDeclined(): void;
}

export interface AccountCall extends ServiceCall {
  account: Account;
}

/**
 * "METHOD /path/{parameter}" to what it answers: a value is sent as JSON, nothing as 204, a `Reply` as it is.
 * Each route states the body that it expects.
 */
export type Routes<Call> = Record<string, (call: Call, body: never) => unknown>;

/** A refusal in the service's own form. */
export class ServiceError extends Error {
  readonly status: number;
  readonly code: string;
  readonly data?: object;

  constructor(status: number, code: string, message = code, data?: object) {
    super(message);
    this.status = status;
    this.code = code;
    this.data = data;
  }
}

/** The same for `service.faults`: `{ reply: refusalReply(409, 'App:…') }`. */
export const refusalReply = (status: number, code: string, message = code, data?: object): Reply =>
  jsonReply(status, { error: { code, message, data } });
