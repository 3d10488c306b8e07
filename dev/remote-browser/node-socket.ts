import { WebSocket } from 'ws';
import { remoteRelayLimits } from '#shared-types/local-cli-chat/remote-relay.ts';
import type { RemoteSocket } from './connection.ts';

/** A socket of Node that trusts this authority (PEM text) and behaves as a page's does. */
export const nodeSocket =
  (certificateAuthority: string) =>
  (url: string): RemoteSocket => {
    const socket = new WebSocket(url, {
      ca: certificateAuthority,
      perMessageDeflate: false,
      maxPayload: remoteRelayLimits.controlBytes,
      allowSynchronousEvents: false, // whoever waits for a message acts before the next one comes
    });
    socket.on('error', () => {});
    return socket as RemoteSocket;
  };
