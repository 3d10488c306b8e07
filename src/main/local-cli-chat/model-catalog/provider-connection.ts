/** Under which addresses a provider of the user's own is reached. */
import type { ProviderWireProtocol } from '#shared-types/model-catalog.ts';

export interface ProviderConnection {
  wireProtocol: ProviderWireProtocol;
  inferenceEndpoint: string;
  /** Claude Code adds the rest of the path itself. */
  claudeBaseUrl?: string;
}

const INFERENCE_PATHS: Record<ProviderWireProtocol, string> = {
  anthropic_messages: '/messages',
  openai_responses: '/responses',
  openai_chat_completions: '/chat/completions',
};

export function connectionTo(baseUrl: string, wireProtocol: ProviderWireProtocol): ProviderConnection {
  const root = withoutVersion(baseUrl);
  const inferenceEndpoint = `${root}/v1${INFERENCE_PATHS[wireProtocol]}`;
  return { wireProtocol, inferenceEndpoint, ...(wireProtocol === 'anthropic_messages' && { claudeBaseUrl: root }) };
}

const ENDPOINT = /^(https?:\/\/[^/]+.*?)(?:\/v1\/models|(?:\/v1)?\/(?:messages|responses|chat\/completions))$/i;

/** Users paste whatever address their provider's manual shows, often that of an endpoint. */
export const withoutEndpoint = (baseUrl: string): string => ENDPOINT.exec(baseUrl)?.[1] ?? baseUrl;

export function modelsEndpointOf(baseUrl: string): string {
  const { origin, pathname } = new URL(baseUrl);
  const root = pathname.replace(/\/+$/, '').replace(/(\/v1)?\/(models|messages|responses|chat\/completions)$/i, '');
  return `${origin}${withoutVersion(root)}/v1/models`;
}

const withoutVersion = (address: string): string => address.replace(/\/+$/, '').replace(/\/v1$/, '');
