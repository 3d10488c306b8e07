/*
 * Starts the bridge on the loopback address with a secret from the environment, tells the host
 * over standard output where it listens, and ends when standard input closes.
 */
import type { AddressInfo } from 'node:net';
import { parseArgs } from 'node:util';
import { createBridge } from './server.ts';

const { values } = parseArgs({
  options: { host: { type: 'string', default: '127.0.0.1' }, port: { type: 'string', default: '0' } },
});
if (values.host !== '127.0.0.1') throw new Error('The bridge listens on 127.0.0.1 only.');
const { VARLUNE_MODEL_BRIDGE_SECRET: secret } = process.env;
if (!secret) throw new Error('VARLUNE_MODEL_BRIDGE_SECRET is missing.');

const server = createBridge({ secret, log: (line) => process.stderr.write(`${line}\n`) });
server.listen(Number(values.port), values.host, () => {
  // Port 0 lets the system pick a free port, so the real one is known only now.
  const { address: host, port } = server.address() as AddressInfo;
  process.stdout.write(`${JSON.stringify({ type: 'ready', schemaVersion: 1, host, port, protocolVersion: 1 })}\n`);
});

// The host kills the bridge; should the host itself die, the closed pipe tells.
if (!process.stdin.isTTY) process.stdin.resume().once('close', () => process.exit());
