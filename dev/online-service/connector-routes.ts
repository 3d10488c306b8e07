/*
 * Offers a catalog of connectors in two ways. The account routes show the catalog and switch
 * connectors on and off, guarded by a revision number; the MCP routes let a client list and call
 * the tools of one connector over JSON-RPC. Both read the same connectors list, and the
 * configuration gives the URL under which the MCP route answers.
 */
import { connectors, type Tool } from './records/connectors.ts';
import { type AccountCall, type Routes, type ServiceCall, ServiceError } from './routes.ts';
import { emptyReply, jsonReply } from '../kit/reply.ts';

const CATALOG_VERSION = '1';

interface BindingChange {
  enabled: boolean;
  expectedRevision: number;
  expectedCatalogVersion?: string;
}

/** Which connectors there are, and which of them the account uses. */
export const connectorRoutes: Routes<AccountCall> = {
  'GET /connectors/configuration': configuration,
  'PUT /connectors/{id}/binding'(call, { enabled, expectedRevision, expectedCatalogVersion }: BindingChange) {
    const { parameters, account } = call;
    const id = parameters.id ?? '';
    if (!connectors.some((connector) => connector.id === id)) throw new ServiceError(404, 'App:Connector:NotFound');
    // The caller has to name the revision it last saw. If two callers both send 4, the first makes
    // it 5 and the second gets a conflict instead of overwriting the change.
    if (expectedRevision !== account.connectors.bindingRevision) {
      throw new ServiceError(409, 'App:Connector:RevisionConflict');
    }
    // Only switching on depends on the catalog; switching off works with an old version too. A
    // missing version counts as the current one.
    if (enabled && (expectedCatalogVersion ?? CATALOG_VERSION) !== CATALOG_VERSION) {
      throw new ServiceError(409, 'App:Connector:CatalogChanged');
    }
    // Taking the id out first keeps it from being listed twice when it is switched on again.
    const others = account.connectors.enabledIds.filter((other) => other !== id);
    account.connectors = {
      bindingRevision: expectedRevision + 1,
      enabledIds: enabled ? [...others, id] : others,
    };
    return configuration(call);
  },
};

function configuration({ account, origin }: AccountCall): object {
  return {
    catalogVersion: CATALOG_VERSION,
    bindingRevision: account.connectors.bindingRevision,
    stale: false,
    connectors: connectors.map(({ tools, ...connector }) => ({
      ...connector,
      endpointCount: Object.keys(tools).length,
      iconUrl: null,
      runtime: { transport: 'http', url: `${origin}/mcp/${connector.connectorKey}` },
    })),
    enabledConnectorIds: account.connectors.enabledIds,
  };
}

interface McpRequest {
  id?: string | number;
  method: string;
  params?: { protocolVersion?: string; name?: string; arguments?: Record<string, unknown> };
}

/** The connectors themselves: MCP servers without sessions, open to everybody who has a key of the service's models. */
export const mcpRoutes = (isApiKey: (key: string) => boolean): Routes<ServiceCall> => ({
  'GET /mcp/{connectorKey}': () => emptyReply(405),
  'POST /mcp/{connectorKey}'({ parameters, headers }, { id, method, params = {} }: McpRequest) {
    // The key is checked before the connector, so a caller without a valid one gets 401 for any
    // connector key.
    if (!isApiKey(headers.authorization?.replace('Bearer ', '') ?? '')) return emptyReply(401);
    const connector = connectors.find(({ connectorKey }) => connectorKey === parameters.connectorKey);
    if (!connector) return emptyReply(404);
    // In JSON-RPC a message without an id is a notification and gets no result, so it is accepted
    // and not looked at further.
    if (id === undefined) return emptyReply(202);
    const tools: Record<string, Tool> = connector.tools;
    // Only the entry named by the method is run. Each may give undefined, which leads to the error
    // below.
    const answers: Record<string, () => object | undefined> = {
      initialize: () => ({
        protocolVersion: params.protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: connector.connectorKey, version: '1.0.0' },
      }),
      // An empty object still counts as a result, because the check below asks only whether there
      // is one.
      ping: () => ({}),
      'tools/list': () => ({
        tools: Object.entries(tools).map(([name, { description, input }]) => ({
          name,
          description,
          inputSchema: {
            type: 'object',
            properties: { [input]: { type: 'string' } },
            required: [input],
          },
        })),
      }),
      'tools/call'() {
        // An unknown tool gives undefined and so ends in the same error as an unknown method.
        const tool = tools[params.name ?? ''];
        return tool && { content: [tool.answer(String(params.arguments?.[tool.input]))] };
      },
    };
    const result = answers[method]?.();
    const error = { code: -32601, message: `${method} is not known here.` };
    // Errors of the protocol travel in the body with status 200; the other status codes above are
    // for calls that never reach a method.
    return jsonReply(200, { jsonrpc: '2.0', id, ...(result ? { result } : { error }) });
  },
});
