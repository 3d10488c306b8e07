/*
 * Turns what happens in the MCP proxy into diagnostic records that leave out secrets.
 * createProxyReport wraps the sink, and the other functions build the fields: addresses lose their
 * query, session ids become salted hashes, and texts from outside are kept only if they have an
 * expected form.
 */
import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { errorCode, errorMessage } from '../../kit/errors.ts';
import { isObject, isText } from '../../kit/json.ts';
import type { DiagnosticRecord } from '../diagnostics/index.ts';

export type ReportProxy = (level: DiagnosticRecord['level'], event: string, fields: Record<string, unknown>) => void;

export function createProxyReport(emit: (record: DiagnosticRecord) => void): ReportProxy {
  return (level, event, fields) => {
    try {
      // level and event come after the fields, so that no field of the same name can replace them.
      emit({ ...fields, level, event: `mcp_artifact_proxy.${event}` });
    } catch {
      // Nothing may fail for being reported.
    }
  };
}

/** Keys of MCP servers often stand in the query. */
export function withoutSecrets(address: string | URL): string {
  // Origin and path leave out the user name, password and fragment too.
  const { origin, pathname } = new URL(address);
  return origin + pathname;
}

export const describeFailure = (failure: unknown) => ({
  name: failure instanceof Error ? failure.name : typeof failure,
  message: errorMessage(failure),
  ...(errorCode(failure) && { code: errorCode(failure) }),
});

const SESSION = 'mcp-session-id';
const VERSION = 'mcp-protocol-version';

/** Of this run alone, so that nobody can find a session by its hash. */
const salt = randomBytes(32);
/**
 * 16 hex digits are 64 bits, enough to match records of the same session within one run.
 */
const hashOf = (sessionId: string): string => createHmac('sha256', salt).update(sessionId).digest('hex').slice(0, 16);

/** Which MCP session an exchange belongs to, without telling the session's id. */
export function sessionFields({ headers }: IncomingMessage, message: unknown, forwarded: Headers) {
  const own = headers[SESSION];
  const version = headers[VERSION];
  // Read from the headers as they go upstream, where a configured header may have replaced the
  // agent's. A missing one is null here but undefined in the request, hence the conversion before
  // they are compared.
  const sent = forwarded.get(SESSION);
  const method = isObject(message) && isText(message.method) ? message.method : '';
  return {
    requestHasMcpSessionId: own !== undefined,
    ...(isText(own) && { requestMcpSessionHash: hashOf(own) }),
    requestHasMcpProtocolVersion: version !== undefined,
    ...(isText(version) && { mcpProtocolVersion: versionText(version) }),
    ...(/^[\w.:/-]{1,128}$/.test(method) && { mcpMethod: method }),
    forwardedHasMcpSessionId: sent !== null,
    ...(sent !== null && { forwardedMcpSessionHash: hashOf(sent) }),
    mcpSessionForwardingChanged: (sent ?? undefined) !== own,
    forwardedHasMcpProtocolVersion: forwarded.has(VERSION),
    ...(forwarded.has(VERSION) && { forwardedMcpProtocolVersion: versionText(forwarded.get(VERSION)!) }),
  };
}

/**
 * An answer without a session id counts as no change, while the first id a server gives does, as
 * the request had none.
 */
export function responseFields({ headers: sent }: IncomingMessage, { status, headers }: Response) {
  const session = headers.get(SESSION);
  return {
    responseHasMcpSessionId: session !== null,
    ...(session !== null && { responseMcpSessionHash: hashOf(session) }),
    mcpSessionChanged: session !== null && session !== sent[SESSION],
    upstreamStatus: status,
    upstreamContentType: headers.get('content-type') ?? undefined,
  };
}

/**
 * Four, two and two digits pass; any other text is replaced, so a sender cannot put words of its
 * own into the records.
 */
const versionText = (version: string): string => (/^\d{4}-\d\d-\d\d$/.test(version) ? version : '<invalid>');
