import { pathRules } from '#app-shared/base/paths.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';
import { everyAbility, type VendorCapabilities } from '#shared-types/local-cli-chat/snapshots.ts';

export type ManagedCliLaunchTarget =
  | { ok: true; executablePath: string; registrationId: string }
  | { ok: false; error: { code: 'vendor_unavailable'; vendorType: VendorType } };

/** What everybody gets who launches or inspects an agent. */
export interface ManagedCliReader {
  getCapabilities(vendorType: VendorType): VendorCapabilities;
  getLaunchTarget(vendorType: VendorType): ManagedCliLaunchTarget;
}

export const fullCliCapabilities = everyAbility(true);
const unavailableCliCapabilities = everyAbility(false);

export interface ManagedCliRegistryOptions {
  /** What an agent that runs can do here. */
  capabilitiesForVendor?: (vendorType: VendorType) => Partial<typeof fullCliCapabilities>;
  platform?: NodeJS.Platform;
  now?: () => number;
}

interface Registration {
  capabilities: VendorCapabilities;
  executablePath?: string;
  generation: number;
}

/** Says of each agent whether it can be launched, from which executable and what it can do then. */
export class ManagedCliRegistry {
  readonly #options: ManagedCliRegistryOptions;
  readonly #registrations = new Map<VendorType, Registration>();

  constructor(options: ManagedCliRegistryOptions = {}) {
    this.#options = options;
  }

  /** For a program that was verified just now. Every registration has an id of its own. */
  register(vendorType: VendorType, executablePath: string, version: string): VendorCapabilities {
    const { capabilitiesForVendor, platform = process.platform } = this.#options;
    if (!pathRules(platform === 'win32' ? 'windows' : 'posix').isAbsolute(executablePath)) {
      this.markUnavailable(vendorType, 'managed_path_invalid', 'Managed CLI path must be absolute');
      throw new Error('managed_path_invalid: Managed CLI path must be absolute');
    }
    const capabilities: VendorCapabilities = {
      ...unavailableCliCapabilities,
      ...capabilitiesForVendor?.(vendorType),
      availability: 'available',
      version,
      probedAt: this.#now(),
    };
    this.#store(vendorType, capabilities, executablePath);
    return structuredClone(capabilities);
  }

  markUnavailable(vendorType: VendorType, code: string, message: string): void {
    this.#store(vendorType, this.#failed(code, message));
  }

  getCapabilities(vendorType: VendorType): VendorCapabilities {
    const registration = this.#registrations.get(vendorType);
    if (!registration) return this.#failed('managed_cli_not_registered', 'Managed CLI is not registered');
    return structuredClone(registration.capabilities);
  }

  getLaunchTarget(vendorType: VendorType): ManagedCliLaunchTarget {
    const { executablePath, generation } = this.#registrations.get(vendorType) ?? {};
    if (!executablePath) return { ok: false, error: { code: 'vendor_unavailable', vendorType } };
    return { ok: true, executablePath, registrationId: `${vendorType}:${generation}` };
  }

  asReader(): ManagedCliReader {
    return Object.freeze({
      getCapabilities: (vendorType: VendorType) => this.getCapabilities(vendorType),
      getLaunchTarget: (vendorType: VendorType) => this.getLaunchTarget(vendorType),
    });
  }

  #store(vendorType: VendorType, capabilities: VendorCapabilities, executablePath?: string): void {
    const generation = (this.#registrations.get(vendorType)?.generation ?? 0) + 1;
    this.#registrations.set(vendorType, { capabilities, executablePath, generation });
  }

  #failed(code: string, message: string): VendorCapabilities {
    return {
      ...unavailableCliCapabilities,
      availability: 'unavailable',
      probedAt: this.#now(),
      probeError: { category: 'process', code, message, retryable: true },
    };
  }

  #now(): string {
    return new Date(this.#options.now?.() ?? Date.now()).toISOString();
  }
}
