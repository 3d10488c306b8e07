import type { Clock } from '#app-shared/base/clock.ts';
import { type Answer, LoopbackServer } from './loopback-server.ts';
import type { ResultPageName, ResultPages } from './result-page.ts';

const LIFETIME_MS = 35 * 60_000;
const SHORTEST_LIFETIME_MS = 1000;

const RETURNS: Readonly<Record<string, ResultPageName>> = {
  '/checkout/success': 'paymentSuccess',
  '/checkout/cancel': 'paymentFailed',
};

/** Where the payment page sends the browser at its end. What became of the payment, the service knows. */
export class CheckoutReturn {
  readonly #server: LoopbackServer;
  readonly #clock: Clock;
  #cancelExpiry: () => void;
  #isOpen = true;
  #expiresAt: number | undefined;

  private constructor(server: LoopbackServer, clock: Clock) {
    this.#server = server;
    this.#clock = clock;
    this.#cancelExpiry = clock.after(LIFETIME_MS, () => this.close());
  }

  static async listen(pages: ResultPages, clock: Clock, port = 0): Promise<CheckoutReturn> {
    const server = await LoopbackServer.listen(port, ({ pathname }): Answer => {
      const page = RETURNS[pathname];
      if (!page) return { status: 404, text: 'Not Found', type: 'text/plain' };
      // After the cancel page the user can go back and pay all the same.
      if (page === 'paymentSuccess') receiver.close();
      return { status: 200, text: pages.render(page) };
    });
    const receiver = new CheckoutReturn(server, clock);
    return receiver;
  }

  get port(): number {
    return this.#server.port;
  }

  get urls(): { successUrl: string; cancelUrl: string } {
    const origin = `http://127.0.0.1:${this.port}`;
    return { successUrl: `${origin}/checkout/success`, cancelUrl: `${origin}/checkout/cancel` };
  }

  /** Until when its payment page leads here. Nothing when there is no such page, or none any more. */
  get expiresAt(): number | undefined {
    return this.#isOpen ? this.#expiresAt : undefined;
  }

  updateExpiresAt(time: number): void {
    if (!this.#isOpen) return;
    this.#expiresAt = time;
    this.#cancelExpiry();
    this.#cancelExpiry = this.#clock.after(Math.max(SHORTEST_LIFETIME_MS, time - this.#clock.now()), () =>
      this.close(),
    );
  }

  close(): void {
    this.#isOpen = false;
    this.#cancelExpiry();
    this.#server.close();
  }
}
