import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import type { ProviderWireProtocol } from '#shared-types/model-catalog.ts';
import { CliCredentialResolutionError } from './cli-credential-resolution-error.ts';

export interface ClaudeCredential {
  vendorType: 'claude_code';
  baseUrl: string;
  apiKey: string;
  model: string;
  /** The variable through which Claude Code takes the key. */
  authEnv: 'ANTHROPIC_API_KEY' | 'ANTHROPIC_AUTH_TOKEN';
  /** For a provider that speaks another protocol and is reached through the local model bridge. */
  bridgeRoute?: { upstreamEndpoint: string; upstreamProtocol: ProviderWireProtocol };
}

export interface CodexCredential {
  vendorType: 'codex';
  baseUrl: string;
  apiKey: string;
  model: string;
  wireApi: 'responses';
}

export type RuntimeCredential = ClaudeCredential | CodexCredential;

/** How an agent reaches its model, and the models of the same supplier that it may change to. */
export interface CredentialRoute {
  supplierId: string;
  vendorType: VendorType;
  modelId: string;
  compatibleModelIds: string[];
  credential: RuntimeCredential;
  capabilities: { maximumContextWindowTokens?: number; maximumOutputTokens?: number };
}

/** Holds a route from its resolution until the launched agent has it. It can be used, but not written anywhere. */
export class CredentialSnapshot {
  #route: CredentialRoute | undefined;

  constructor(route: CredentialRoute) {
    this.#route = structuredClone(route);
  }

  get disposed(): boolean {
    return this.#route === undefined;
  }

  /** The callback must neither keep nor change the route. */
  withRoute<T>(callback: (route: CredentialRoute) => T): T {
    if (!this.#route) throw new CliCredentialResolutionError('Credential snapshot has expired');
    return callback(this.#route);
  }

  withCredential<T>(callback: (credential: RuntimeCredential) => T): T {
    return this.withRoute(({ credential }) => callback(credential));
  }

  dispose(): void {
    this.#route = undefined;
  }

  toJSON(): never {
    throw new CliCredentialResolutionError('Credential snapshots are not serializable');
  }
}

export function isProviderUrl(text: string): boolean {
  const url = URL.parse(text);
  return url !== null && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password;
}
