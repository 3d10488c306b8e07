import { redactCredentialText } from '#app-shared/base/redaction.ts';

const LINES_MAXIMUM = 1000;

/** What the daemon did lately, for its own page and for support bundles. */
export class Log {
  #lines: string[] = [];

  add(text: string): void {
    this.#lines = [
      ...this.#lines.slice(1 - LINES_MAXIMUM),
      `${new Date().toISOString()} ${redactCredentialText(text)}`,
    ];
  }

  get text(): string {
    return `${this.#lines.join('\n')}\n`;
  }
}
