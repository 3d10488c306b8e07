import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { readWithPatience, writeFileAtomically } from '../../kit/atomic-write.ts';
import { isMissingFile } from '../../kit/errors.ts';
import { sha256Hex } from '../../kit/hash.ts';
import { ConnectorError } from './connector-error.ts';
import {
  type ConnectorDocument,
  connectorDocumentCodec,
  type CustomConnectorRecord,
} from './custom-connector-document.ts';

/**
 * The user's own servers of all accounts. A file that cannot be read stays as it is, and with it what a newer version
 * of the program or the user himself has written.
 */
export class ConnectorRepository {
  readonly #folder: string;
  readonly #changes = new SerialQueue();

  constructor(userDataDirectory: string) {
    this.#folder = join(userDataDirectory, 'local-cli', 'connectors');
  }

  pathFor(accountId: string): string {
    if (accountId === '') throw new ConnectorError('connector_authentication_required');
    return join(this.#folder, `${sha256Hex(accountId)}.json`);
  }

  async read(accountId: string): Promise<ConnectorDocument> {
    try {
      return checked(JSON.parse(await readWithPatience(this.pathFor(accountId))));
    } catch (cause) {
      if (isMissingFile(cause)) return { version: 1, revision: 0, servers: [] };
      throw new ConnectorError('connector_requires_reentry', { cause });
    }
  }

  /** Changes run one after another. One that fails leaves the file as it is. */
  mutate(
    accountId: string,
    change: (servers: CustomConnectorRecord[]) => CustomConnectorRecord[] | Promise<CustomConnectorRecord[]>,
  ): Promise<ConnectorDocument> {
    return this.#changes.run(async () => {
      const { servers, revision } = await this.read(accountId);
      const document = checked({ version: 1, revision: revision + 1, servers: await change(servers) });
      const text = `${JSON.stringify(document, null, 2)}\n`;
      await writeFileAtomically(this.pathFor(accountId), text, { mode: 0o600 });
      return document;
    });
  }
}

function checked(value: unknown): ConnectorDocument {
  const document = connectorDocumentCodec.safeParse(value);
  if (document.success) return document.data;
  throw new ConnectorError('connector_requires_reentry', { cause: document.error });
}
