import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto';
import { once } from 'node:events';
import { isIP, type AddressInfo } from 'node:net';
import {
  connect,
  createSecureContext,
  createServer,
  getCACertificates,
  type SecureContext,
  type TLSSocket,
} from 'node:tls';
import type { PrivateHost } from '../port.ts';

export interface TlsRelay {
  /** Leads the browser's connections to the host through the relay. */
  readonly hostRule: string;
  /** The fingerprint of the relay's key. */
  readonly key: string;
  close(): void;
}

const CONNECT_TIMEOUT_MS = 20_000;
/** The browser would otherwise agree with the relay on a protocol that the host may not speak. */
const ALPNProtocols = ['http/1.1'];

/**
 * Chromium cannot be told to trust an authority for one host only. It trusts the key of this relay instead, which is made
 * anew at each start and never leaves the memory; the relay looks at the real certificate.
 */
export async function startTlsRelay(host: PrivateHost): Promise<TlsRelay> {
  const { key, certificate, fingerprint } = createIdentity();
  const server = createServer({ key, cert: certificate, ALPNProtocols }, (inner) =>
    relay(inner, host, trustingPublicAuthorities()),
  );
  server.on('tlsClientError', () => {});
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  server.unref();
  // Reading the authorities takes a while, and the browser can start meanwhile.
  setImmediate(trustingPublicAuthorities);
  const { port } = server.address() as AddressInfo;
  const hostRule = `MAP ${host.name}:${host.port} 127.0.0.1:${port}`;
  return { hostRule, key: fingerprint, close: () => void server.close() };
}

let publicContext: SecureContext | undefined;

const trustingPublicAuthorities = (): SecureContext =>
  (publicContext ??= createSecureContext({
    ca: [...new Set([...getCACertificates('default'), ...getCACertificates('system')])],
  }));

function relay(inner: TLSSocket, { name, port, trusts }: PrivateHost, secureContext: SecureContext): void {
  const servername = isIP(name) ? undefined : name;
  // Judged below: the public authorities first, then the host's own rule.
  const outer = connect({ host: name, port, servername, ALPNProtocols, secureContext, rejectUnauthorized: false });
  outer.setTimeout(CONNECT_TIMEOUT_MS, () => outer.destroy());
  outer.once('error', () => inner.destroy());
  outer.once('close', () => inner.destroy());
  inner.once('error', () => outer.destroy());
  inner.once('close', () => outer.destroy());
  outer.once('secureConnect', () => {
    outer.setTimeout(0);
    const certificate = outer.getPeerX509Certificate();
    if (!outer.authorized && !(certificate && trusts(certificate.toString(), name))) return outer.destroy();
    inner.pipe(outer).pipe(inner);
  });
}

/** A fresh key with the smallest certificate that carries it. */
function createIdentity() {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const publicBytes = publicKey.export({ type: 'spki', format: 'der' });
  const ecdsaWithSha256 = derSequence(der(0x06, Buffer.from('2a8648ce3d040302', 'hex')));
  const commonName = derSequence(der(0x06, Buffer.from('550403', 'hex')), der(0x0c, Buffer.from('relay')));
  const name = derSequence(der(0x31, commonName));
  const day = 24 * 60 * 60 * 1000;
  const validity = derSequence(derTime(Date.now() - day), derTime(Date.now() + 365 * day));
  const serial = der(0x02, Buffer.concat([Buffer.from([1]), randomBytes(8)]));
  const content = derSequence(serial, ecdsaWithSha256, name, validity, name, publicBytes);
  const signature = der(0x03, Buffer.from([0]), sign('sha256', content, privateKey));
  const certificate = derSequence(content, ecdsaWithSha256, signature).toString('base64');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }),
    certificate: `-----BEGIN CERTIFICATE-----\n${certificate.replace(/.{64}/g, '$&\n')}\n-----END CERTIFICATE-----\n`,
    fingerprint: createHash('sha256').update(publicBytes).digest('base64'),
  };
}

function der(tag: number, ...parts: Buffer[]): Buffer {
  const body = Buffer.concat(parts);
  const { length } = body;
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), body]);
}

const derSequence = (...parts: Buffer[]): Buffer => der(0x30, ...parts);

const derTime = (time: number): Buffer =>
  der(
    0x17,
    Buffer.from(
      new Date(time)
        .toISOString()
        .slice(2)
        .replace(/[-:T]|\.\d+/g, ''),
    ),
  );
