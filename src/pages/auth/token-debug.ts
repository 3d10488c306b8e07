/** What happened to the sign-in, for support. A line tells methods, statuses and codes, never a token. */
const maximum = 500;
const lines: string[] = [];

export function tokenDebugLog(event: string, detail: object = {}): void {
  write(`[token-debug] ${new Date().toISOString()} ${event}${suffixOf(detail)}`);
}

/**
 * Writes two entries, the event and then the call stack. The error is created for its stack alone
 * and is not thrown.
 */
export function logTokensCleared(detail: object): void {
  tokenDebugLog('TOKEN CLEARED ← authStore.logout()', detail);
  write(`[token-debug] ${new Date().toISOString()} ↳ stack:\n${new Error().stack ?? '(no stack)'}`);
}

Object.assign(globalThis, {
  __tokenDebugDump: () => lines.join('\n'),
  __tokenDebugClear: () => void lines.splice(0),
});

function write(line: string): void {
  console.warn(line);
  lines.push(line);
  // Entry 501 pushes out the first one, so the dump holds the latest 500. A stack counts as one
  // entry, however many lines it has.
  if (lines.length > maximum) lines.shift();
  globalThis.window?.desktopApi?.appendDebugLog(line);
}

function suffixOf(detail: object): string {
  if (Object.keys(detail).length === 0) return '';
  // `JSON.stringify` throws on a cycle or a BigInt; logging must not break the sign-in it reports
  // on.
  try {
    return ` ${JSON.stringify(detail)}`;
  } catch {
    return ' [detail 序列化失败]';
  }
}
