import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { SerialQueue } from '#app-shared/base/queues.ts';
import { type LocalCliDiagnosticCode, reportDiagnosticCode } from '#shared-types/local-cli-chat/diagnostic-codes.ts';

/** "defer" leaves the taskbar as it is. */
export type TaskbarBadgeDecision = { kind: 'clear' } | { kind: 'defer' } | { kind: 'show'; label: string };

export interface UnreadCount {
  accountId?: string;
  /** Whose unread sessions were counted. */
  unreadAccountId: string;
  unreadCount: number;
}

export function taskbarBadgeDecision({ accountId, unreadAccountId, unreadCount }: UnreadCount): TaskbarBadgeDecision {
  if (accountId === undefined) return { kind: 'clear' };
  if (unreadAccountId !== accountId) return { kind: 'defer' };
  if (unreadCount <= 0) return { kind: 'clear' };
  return { kind: 'show', label: unreadCount > 9 ? '9+' : String(unreadCount) };
}

export const taskbarBadgeImageName = (label: string): string => (label === '9+' ? '9-plus.png' : `${label}.png`);

const SHIPPED_IMAGES = join(import.meta.dirname, '../../tray/taskbar-badges');
const IMAGE_SIZE = 16;
const CLEARED = 'clear';

export interface TaskbarBadgeOptions<Window> {
  /** Lays a PNG picture over the window's button in the taskbar, or takes it away. */
  setOverlay(window: Window, picture: Uint8Array | undefined, description: string): Promise<void>;
  readonly imageFolder?: string;
}

/** The number of unread sessions on the taskbar. */
export class WindowsTaskbarBadge<Window extends object> {
  readonly #options: TaskbarBadgeOptions<Window>;
  readonly #queue = new SerialQueue();
  readonly #images = new Map<string, Uint8Array>();
  /** The label that each window carries. */
  readonly #applied = new WeakMap<Window, string>();

  constructor(options: TaskbarBadgeOptions<Window>) {
    this.#options = options;
  }

  /** Never fails. */
  apply(window: Window, decision: TaskbarBadgeDecision): Promise<void> {
    const wanted = decision.kind === 'show' ? decision.label : CLEARED;
    return this.#queue.run(async () => {
      if (decision.kind === 'defer' || this.#applied.get(window) === wanted) return;
      const isApplied = wanted === CLEARED ? await this.#clear(window) : await this.#show(window, wanted);
      if (isApplied) this.#applied.set(window, wanted);
      else this.#applied.delete(window);
    });
  }

  /** The window's button is a new one, say after the browser was lost, and carries nothing. */
  forget(window: Window): void {
    this.#applied.delete(window);
  }

  async #show(window: Window, label: string): Promise<boolean> {
    try {
      await this.#options.setOverlay(window, await this.#resolveImage(label), `${label} unread local CLI tasks`);
      return true;
    } catch {
      reportDiagnosticCode('taskbar_badge_apply_failed');
      await this.#clear(window, 'taskbar_badge_clear_after_failure_failed');
      return false;
    }
  }

  async #clear(window: Window, failureCode: LocalCliDiagnosticCode = 'taskbar_badge_clear_failed'): Promise<boolean> {
    try {
      await this.#options.setOverlay(window, undefined, 'No unread local CLI tasks');
      return true;
    } catch {
      reportDiagnosticCode(failureCode);
      return false;
    }
  }

  async #resolveImage(label: string): Promise<Uint8Array> {
    const cached = this.#images.get(label);
    if (cached) return cached;
    const { imageFolder = SHIPPED_IMAGES } = this.#options;
    const image = await readFile(join(imageFolder, taskbarBadgeImageName(label)));
    // A PNG file begins with its size.
    const [width, height] = [image.readUInt32BE(16), image.readUInt32BE(20)];
    if (width !== IMAGE_SIZE || height !== IMAGE_SIZE) {
      throw new Error(`invalid_taskbar_badge_image:${label}:${width}x${height}`);
    }
    this.#images.set(label, image);
    return image;
  }
}
