/*
 * Builds X.509 certificates by hand, from single DER values up to PEM text. Two key pairs are
 * made: the authority signs its own certificate and then that of the server. Every piece goes
 * through value, and issue puts the pieces in order, signs them and wraps the result. The
 * constants at the end call sequence and objectId while the module loads, so they have to stay
 * below those arrow functions.
 */
import { createHash, generateKeyPairSync, type KeyObject, randomBytes, sign } from 'node:crypto';

export interface TestCertificates {
  /** The authority that a program has to trust, as PEM text. */
  authority: string;
  /**
   * The private key of the server. The authority's private key is not returned, so nothing more
   * can be issued under it later.
   */
  key: string;
  certificate: string;
}

/** A certificate authority made for this run, and a certificate of it for one host name and 127.0.0.1. */
export function createTestCertificates(hostName: string): TestCertificates {
  const authority = { name: 'Varlune test authority', keys: createKeys() };
  const server = { name: hostName, keys: createKeys() };
  return {
    authority: issue(authority, authority, [
      extension(BASIC_CONSTRAINTS, true, sequence(BOOLEAN_TRUE)),
      extension(KEY_USAGE, true, bits(0x06, 1)), // certificates and revocation lists
    ]),
    certificate: issue(server, authority, [
      extension(BASIC_CONSTRAINTS, true, sequence()),
      extension(KEY_USAGE, true, bits(0x80, 7)), // digital signatures
      extension(EXTENDED_KEY_USAGE, false, sequence(SERVER_AUTHENTICATION)),
      extension(
        ALTERNATIVE_NAMES,
        false,
        sequence(value(0x82, Buffer.from(hostName)), value(0x87, Buffer.from([127, 0, 0, 1]))),
      ),
    ]),
    key: server.keys.privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
  };
}

interface Party {
  name: string;
  keys: { publicKey: KeyObject; privateKey: KeyObject };
}

const createKeys = () => generateKeyPairSync('ec', { namedCurve: 'P-256' });

const DAY = 24 * 60 * 60 * 1000;

/**
 * The public key inside is the subject's, the signature is the issuer's. Passing the same party
 * twice gives a self-signed certificate.
 */
function issue(subject: Party, issuer: Party, extensions: Buffer[]): string {
  const serial = randomBytes(8);
  // For example, 0x80 becomes 0x01 and 0xfe becomes 0x7f. With the top bit set, DER would read the
  // number as negative.
  serial[0] = (serial[0]! & 0x7f) | 0x01; // a positive number without a leading zero
  const body = sequence(
    value(0xa0, integer(Buffer.from([2]))), // X.509 version 3
    integer(serial),
    ECDSA_WITH_SHA256,
    distinguishedName(issuer.name),
    sequence(time(Date.now() - DAY), time(Date.now() + 30 * DAY)),
    distinguishedName(subject.name),
    publicKeyOf(subject),
    value(
      0xa3,
      sequence(
        extension(SUBJECT_KEY_ID, false, octets(keyId(subject))),
        extension(AUTHORITY_KEY_ID, false, sequence(value(0x80, keyId(issuer)))),
        ...extensions,
      ),
    ),
  );
  // The signature covers exactly these bytes, so the same buffer goes into the certificate below.
  // The zero byte before the signature there says that its bit string has no unused bits.
  const signature = sign('sha256', body, issuer.keys.privateKey);
  const lines = sequence(body, ECDSA_WITH_SHA256, value(0x03, Buffer.from([0]), signature))
    .toString('base64')
    .match(/.{1,64}/g)!;
  return `-----BEGIN CERTIFICATE-----\n${lines.join('\n')}\n-----END CERTIFICATE-----\n`;
}

const publicKeyOf = ({ keys }: Party): Buffer => keys.publicKey.export({ type: 'spki', format: 'der' });
/**
 * Hashes the same bytes for subject and issuer, so the authority key id in the server's
 * certificate equals the subject key id in the authority's.
 */
const keyId = (party: Party): Buffer => createHash('sha1').update(publicKeyOf(party)).digest();

/** One DER value: its tag, the length of its content, its content. */
function value(tag: number, ...content: Buffer[]): Buffer {
  const body = Buffer.concat(content);
  const { length } = body;
  // A length of 100 is the single byte 0x64, 200 is 0x81 0xc8 and 300 is 0x82 0x01 0x2c. Two
  // length bytes are the most written here, so content has to stay below 65,536 bytes.
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), body]);
}

const sequence = (...parts: Buffer[]): Buffer => value(0x30, ...parts);
const integer = (bytes: Buffer): Buffer => value(0x02, bytes);
const octets = (bytes: Buffer): Buffer => value(0x04, bytes);
/**
 * The first content byte counts the unused low bits: 0x06 with 1 unused sets bits 5 and 6, counted
 * from the left.
 */
const bits = (byte: number, unused: number): Buffer => value(0x03, Buffer.from([unused, byte]));
const objectId = (hex: string): Buffer => value(0x06, Buffer.from(hex, 'hex'));
/**
 * Two digits for the year and no fraction: 2031-04-05T06:07:08.900Z becomes 310405060708Z.
 */
const time = (at: number): Buffer =>
  value(
    0x17,
    Buffer.from(
      new Date(at)
        .toISOString()
        .slice(2)
        .replace(/[-:T]|\.\d+/g, ''),
    ),
  );
const distinguishedName = (name: string): Buffer =>
  sequence(value(0x31, sequence(COMMON_NAME, value(0x0c, Buffer.from(name)))));
/**
 * An extension that is not critical gets no flag at all, since DER leaves out default values.
 */
const extension = (id: Buffer, critical: boolean, content: Buffer): Buffer =>
  sequence(id, critical ? BOOLEAN_TRUE : Buffer.alloc(0), octets(content));

const BOOLEAN_TRUE = value(0x01, Buffer.from([0xff]));
const COMMON_NAME = objectId('550403');
const SUBJECT_KEY_ID = objectId('551d0e');
const KEY_USAGE = objectId('551d0f');
const ALTERNATIVE_NAMES = objectId('551d11');
const BASIC_CONSTRAINTS = objectId('551d13');
const AUTHORITY_KEY_ID = objectId('551d23');
const EXTENDED_KEY_USAGE = objectId('551d25');
const SERVER_AUTHENTICATION = objectId('2b06010505070301');
const ECDSA_WITH_SHA256 = sequence(objectId('2a8648ce3d040302'));
