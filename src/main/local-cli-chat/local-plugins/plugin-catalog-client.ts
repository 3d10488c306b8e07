/** The plugins that the online service offers for this computer. */
import { cutUnits } from '#app-shared/base/text.ts';
import { defineCodec, identifierMatching, identifierValue, type Infer } from '#shared-types/codec.ts';
import { membersOf, wholeNumber } from '#shared-types/extension-values.ts';
import { isLocalPluginId, type LocalPluginCatalogStatus } from '#shared-types/local-plugins.ts';
import { objectIn, textIn } from '../../kit/json.ts';
import { askService, type RendererAuthorization, type SignedInService } from '../authentication/index.ts';
import { LocalPluginError } from './local-plugin-error.ts';

const address = identifierValue(2048);

const packageCodec = defineCodec(
  membersOf({
    version: identifierValue(128),
    platform: address,
    arch: address,
    fileName: address,
    fileSize: wholeNumber(1, 'expected a size'),
    sha256: identifierMatching(64, /^[0-9a-f]{64}$/i, 'expected SHA-256'),
    downloadUrl: address,
    /** The program to run, from the top of the package. */
    entryExecutable: identifierValue(512),
  }),
);
export interface PluginPackage extends Infer<typeof packageCodec> {}

export interface PluginCatalogItem {
  readonly pluginId: string;
  readonly displayName: string;
  readonly description: string;
  readonly iconUrl: string | null;
  readonly availability: LocalPluginCatalogStatus;
  readonly latestPackage?: PluginPackage;
}

const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = { win32: 'windows', darwin: 'macos' };
const ARCHITECTURES = ['x64', 'arm64'];
const STATUSES = [
  'available',
  'unsupported_platform',
  'no_compatible_package',
  'requires_plan',
  'disabled_by_policy',
] as const;

export class PluginCatalogClient {
  readonly #service: SignedInService;
  /** What the service has last offered to an account. */
  readonly #offers = new Map<string, ReadonlyMap<string, PluginCatalogItem>>();

  constructor(service: SignedInService) {
    this.#service = service;
  }

  offersOf(accountId: string): ReadonlyMap<string, PluginCatalogItem> | undefined {
    return this.#offers.get(accountId);
  }

  clear(): void {
    this.#offers.clear();
  }

  async getCatalog({ accountId, authEpoch }: RendererAuthorization): Promise<ReadonlyMap<string, PluginCatalogItem>> {
    const query = new URLSearchParams({
      platform: PLATFORMS[process.platform] ?? process.platform,
      arch: ARCHITECTURES.find((one) => one === process.arch) ?? 'unknown',
    });
    const reply = await askService(this.#service, authEpoch, `plugin-catalog?${query}`);
    if (!reply) throw new LocalPluginError('local_plugin_auth_required');
    const answer = objectIn(reply.answer);
    if (!reply.ok) throw new LocalPluginError(failureIn(answer));
    if (!Array.isArray(answer.items)) throw new LocalPluginError('local_plugin_catalog_unavailable');
    const items = answer.items.flatMap((item) => itemIn(item, this.#service.apiBase) ?? []);
    const offers = new Map(items.map((item) => [item.pluginId, item]));
    this.#offers.set(accountId, offers);
    return offers;
  }
}

/** The account may no longer use it. */
export const isWithdrawn = (item: PluginCatalogItem | undefined): boolean =>
  item?.availability === 'requires_plan' || item?.availability === 'disabled_by_policy';

function failureIn(answer: Record<string, unknown>) {
  const code = String(objectIn(answer.error).code);
  if (code.endsWith(':UnsupportedPlatform')) return 'local_plugin_unsupported_platform';
  if (code.endsWith(':NoCompatiblePackage')) return 'local_plugin_no_compatible_package';
  return 'local_plugin_catalog_unavailable';
}

/** Nothing for what is no local plugin. An odd one must not hide the others. */
function itemIn(value: unknown, apiBase: string): PluginCatalogItem | undefined {
  const item = objectIn(value);
  const { pluginId, latestPackage } = item;
  const displayName = textIn(item.displayName);
  if (item.category !== 'local' || !isLocalPluginId(pluginId) || !displayName) return undefined;
  const availability = STATUSES.find((one) => one === item.availability) ?? 'catalog_unavailable';
  const offered = availability === 'available' ? packageCodec.safeParse(latestPackage) : undefined;
  const icon = textIn(item.iconUrl);
  const iconUrl = icon ? URL.parse(icon, `${apiBase}/`)?.href : undefined;
  return {
    pluginId,
    displayName: cutUnits(displayName, 100),
    description: cutUnits(textIn(item.description) ?? '', 2000),
    iconUrl: iconUrl && iconUrl.length <= 2048 ? iconUrl : null,
    availability,
    ...(offered?.success && { latestPackage: offered.data }),
  };
}
