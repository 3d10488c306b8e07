import { defineStore } from 'pinia';
import { onScopeDispose, shallowReactive, shallowRef, watch } from 'vue';
import { useAuthStore } from '#pages/auth/index.ts';
import { parseJson } from '#pages/kit/page-storage.ts';
import { pageBridge } from '#pages/platform/index.ts';
import { readFiles, writeFiles, type FilesByAddress, type KeptFile } from './kept-files.ts';

/** Between two writings while somebody types. The first words after a rest, and what has been sent, are written at once. */
const WRITE_PAUSE_MS = 300;
/** What is longer is written less often: nobody can type while it is on its way to the host. */
const LETTERS_PER_PAUSE = 200_000;
/** After a writing that failed, as on a full disk. */
const RETRY_MS = 5000;
/** A host that has not heard by then may be killed before it does. */
const PROMPT_MS = 100;

type Texts = Record<string, string>;
/** Beside the texts: rises with each writing, and tells which of two is newer. */
const NUMBER = '';

/**
 * Text that somebody typed and has neither sent nor saved. It has an address ("chat:new", "file:/home/ann/notes.md"), not
 * a view, and outlives the page, the program and a sign-in that the service has ended; a new sign-in of the same user
 * brings it back. Only the user's own sign-out removes it. What nobody may keep (incognito, secrets) stays out.
 */
export const useKeptTextStore = defineStore('keptText', () => {
  const auth = useAuthStore();
  const texts = shallowReactive(new Map<string, string>());
  /** What was attached to them. */
  const files = shallowReactive(new Map<string, readonly KeptFile[]>());
  /** Rises when the texts of an earlier page or sign-in are here again. */
  const readings = shallowRef(0);
  let owner: string | null = null;
  let isRead = false;

  const reader = (): string | null => (isRead ? owner : null);
  const textsOf = (isOfFiles: boolean) => (): Texts =>
    Object.fromEntries([...texts].filter(([address]) => isOfFile(address) === isOfFiles));
  /** Files can be long: they are not written anew with each word of a message. */
  const ofFiles = createRecord('files:', textsOf(true), reader);
  const ofOthers = createRecord('', textsOf(false), reader);
  const records = [ofFiles, ofOthers];

  /** An empty text needs no keeping. */
  function keep(address: string, text: string): void {
    const before = texts.get(address) ?? '';
    if (before === text) return;
    if (text === '') texts.delete(address);
    else texts.set(address, text);
    // A message that waits when the program is quit goes from there and comes back elsewhere.
    const comesOrGoes = before === '' || text === '';
    (isOfFile(address) ? ofFiles : ofOthers).change(comesOrGoes);
  }

  function keepFiles(address: string, kept: readonly KeptFile[]): void {
    const before = files.get(address) ?? [];
    if (before.length === kept.length && before.every((one, place) => isSame(one, kept[place]!))) return;
    if (kept.length === 0) files.delete(address);
    else files.set(address, kept);
    if (owner !== null && isRead) sendFiles(owner, files);
  }

  const writeChanges = (): void => records.forEach((record) => record.writeChanges());

  /** What was typed before the sign-in is the new user's, and stands behind what he left the last time. */
  async function open(account: string | null): Promise<void> {
    writeChanges();
    if (owner !== null) clear();
    owner = account;
    isRead = false;
    if (account === null) return;
    const [storedFiles, ...found] = await Promise.all([filesOf(account), ...records.map(({ read }) => read(account))]);
    if (owner !== account) return;
    // Those of files stood among the others once.
    const stored = Object.assign({}, ...records.map(({ take }, place) => take(found[place]!)).toReversed()) as Texts;
    for (const [address, text] of Object.entries(stored)) {
      // What waits in the host's queue may have been noted again by now.
      const all = new Set([text, texts.get(address)]);
      texts.set(address, [...all].filter(Boolean).join('\n\n'));
    }
    const hasNewFiles = files.size > 0;
    for (const [address, kept] of storedFiles) files.set(address, [...kept, ...(files.get(address) ?? [])]);
    isRead = true;
    readings.value++;
    for (const record of records) record.write();
    if (hasNewFiles) sendFiles(account, files);
  }

  function clear(): void {
    texts.clear();
    files.clear();
  }

  /** For the user's own sign-out, right before it. */
  function forget(): void {
    clear();
    for (const record of records) record.forget(owner);
    if (owner !== null) sendFiles(owner, files);
    owner = null;
  }

  watch(() => auth.userId, open, { immediate: true, flush: 'sync' });
  const leaving = new AbortController();
  // Later the host no longer hears a page that goes.
  globalThis.addEventListener('beforeunload', writeChanges, leaving);
  onScopeDispose(() => leaving.abort());

  return { texts, files, readings, keep, keepFiles, forget };
});

const isOfFile = (address: string): boolean => address.startsWith('file:');

/** Texts that the host keeps together, under a name for each account. */
function createRecord(kind: string, textsNow: () => Texts, reader: () => string | null) {
  let writing: ReturnType<typeof setTimeout> | undefined;
  let retrying: ReturnType<typeof setTimeout> | undefined;
  let writtenAt = 0;
  let length = 0;
  let number = 0;
  /** The browser has a text of which the host had not heard. */
  let isHeld = false;

  function change(isUrgent: boolean): void {
    if (isUrgent) clearTimeout(writing);
    else if (writing !== undefined) return;
    const pause = WRITE_PAUSE_MS * Math.max(1, length / LETTERS_PER_PAUSE);
    writing = setTimeout(write, isUrgent ? 0 : writtenAt + pause - performance.now());
  }

  function write(): void {
    clearTimeout(writing);
    clearTimeout(retrying);
    writing = undefined;
    writtenAt = performance.now();
    const account = reader();
    if (account !== null) void send(account);
  }

  async function send(account: string): Promise<void> {
    const mine = ++number;
    const text = JSON.stringify({ ...textsNow(), [NUMBER]: String(mine) });
    length = text.length;
    const waiting = setTimeout(() => mine === number && hold(account, text), PROMPT_MS);
    try {
      await bridge()?.write({ accountId: kind + account, text });
      clearTimeout(waiting);
      if (mine === number && isHeld) hold(account, '');
    } catch (error) {
      console.warn('Typed text could not be kept', error);
      clearTimeout(retrying);
      if (reader() === account) retrying = setTimeout(write, RETRY_MS);
    }
  }

  /** In a file: what was removed from the browser's storage of texts stays on the disk for long. */
  function hold(account: string, text: string): void {
    isHeld = text !== '';
    const held = new Map(isHeld ? [[UNHEARD, [{ file: new File([text], UNHEARD), path: '' }]]] : []);
    sendFiles(unheardOf(kind + account), held);
  }

  const read = (account: string): Promise<Found> =>
    Promise.all([bridge()?.read(kind + account), heldOf(kind + account)]);

  /** Goes on from what was found. */
  function take([text, held]: Found): Texts {
    isHeld = held !== undefined;
    const [heard = {}, unheard = {}] = [text, held].map(parseJson) as (Texts | undefined)[];
    const { [NUMBER]: latest, ...stored } = numberOf(unheard) > numberOf(heard) ? unheard : heard;
    number = Number(latest ?? 0);
    return stored;
  }

  function forget(account: string | null): void {
    clearTimeout(writing);
    writing = undefined;
    number++;
    if (account === null) return;
    bridge()
      ?.write({ accountId: kind + account, text: '' })
      .catch(console.warn);
    hold(account, '');
  }

  function writeChanges(): void {
    if (writing !== undefined) write();
  }

  return { change, write, writeChanges, read, take, forget };
}

/** What the host has, and what the browser holds for it. */
type Found = [string | null | undefined, string | undefined];

const isSame = (a: KeptFile, b: KeptFile): boolean => a.file === b.file && a.resourceId === b.resourceId;

const UNHEARD = 'unheard';
const unheardOf = (accountId: string): string => `${UNHEARD}:${accountId}`;
const numberOf = ({ [NUMBER]: number = '0' }: Texts): number => Number(number);

const bridge = () => pageBridge().varlune?.keptText;

/** Only where texts are kept too: not in a browser elsewhere. */
const keepsFiles = (): boolean => bridge() !== undefined && 'indexedDB' in globalThis;

async function filesOf(account: string): Promise<FilesByAddress> {
  const stored = keepsFiles() ? await readFiles(account).catch(console.warn) : undefined;
  return stored ?? new Map();
}

async function heldOf(account: string): Promise<string | undefined> {
  const held = await filesOf(unheardOf(account));
  return held
    .get(UNHEARD)?.[0]
    ?.file.text()
    .catch(() => '');
}

function sendFiles(account: string, files: FilesByAddress): void {
  if (!keepsFiles()) return;
  writeFiles(account, files).catch((error: unknown) => console.warn('Attached files could not be kept', error));
}
