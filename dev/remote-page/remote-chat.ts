/*
 * Holds the reactive state of a chat page and keeps it in step with a paired computer. Pairing, or
 * coming back with stored keys, creates the browser connection and starts following it; from then
 * on snapshots replace the state and events change it piece by piece. What the user does goes out
 * as requests over the same connection, and the results mostly come back through events or by
 * reading the history again. The deeds handed to the page report failure by returning false and
 * filling the problem text, so they don't reject.
 */
import { reactive } from 'vue';
import { remoteChat } from '#app-shared/messages/en.json';
import type { InteractionResponse } from '#shared-types/local-cli-chat/messages.ts';
import {
  businessCodecs,
  type RemoteInput,
  type RemoteOperation,
  type RemoteResult,
} from '#shared-types/local-cli-chat/remote-operations.ts';
import { remoteRelayLimits } from '#shared-types/local-cli-chat/remote-relay.ts';
import type {
  RemoteEvent,
  RemoteInteractionRequest,
  RemoteResource,
  RemoteRuntimeSnapshot,
  RemoteSessionRef,
  RemoteTurn,
  RemoteWorkspaceSnapshot,
} from '#shared-types/local-cli-chat/remote-runtime.ts';
import { RemoteBrowser, type RemoteKeys } from '../remote-browser/index.ts';

type Session = RemoteResult<'listSessions'>['items'][number];
type Supplier = RemoteResult<'listExecutionSelectionOptions'>['suppliers'][number];
type Project = RemoteResult<'listProjects'>['items'][number];

const STORED = 'paired-computer';
/** The link without what could be used once, and who this browser is. */
interface Pairing {
  link: string;
  keys: RemoteKeys;
}

const texts: Readonly<Record<string, string>> = remoteChat.errors;
/** Why a connection has ended, as the texts name it. */
const ENDINGS: Readonly<Record<string, string>> = {
  connection_lost: 'relay_unavailable',
  route_changed: 'computer_offline',
  revoked: 'remote_authorization_revoked',
  protocol_error: 'protocol_version_unsupported',
};

/**
 * Walks depth-first through objects and arrays alike and gives the first object with this id, so
 * the caller needn't know where in a turn a file may lie.
 */
function findFile(place: unknown, resourceId: string): RemoteResource | undefined {
  if (typeof place !== 'object' || place === null) return undefined;
  if ('resourceId' in place && place.resourceId === resourceId) return place as RemoteResource;
  for (const part of Object.values(place)) {
    const found = findFile(part, resourceId);
    if (found) return found;
  }
  return undefined;
}

/** The sessions of the paired computer, one of them open. */
export function useRemoteChat() {
  const state = reactive({
    /** Also "unpaired" once the computer knows this browser no more. */
    phase: 'unpaired' as 'unpaired' | 'connecting' | 'connected',
    problem: '',
    sessions: [] as Session[],
    suppliers: [] as Supplier[],
    /** What new chats on the computer begin with. */
    usual: undefined as RemoteResult<'listExecutionSelectionOptions'>['newSessionSelection'],
    projects: [] as Project[],
    open: undefined as RemoteSessionRef | undefined,
    turns: [] as RemoteTurn[],
    runtimes: {} as Record<string, RemoteRuntimeSnapshot>,
  });
  // Set by pair() or comeBack(). Every request goes through it, so one of the two has to come
  // first.
  let browser: RemoteBrowser;

  const ask = <Name extends RemoteOperation>(operation: Name, input: RemoteInput<Name>) =>
    browser.connection.invoke(operation, input) as Promise<RemoteResult<Name>>;
  // A fresh id for each request that changes something; requests that only read go without one.
  const operation = () => ({ operationId: crypto.randomUUID() });

  async function pair(name: string): Promise<void> {
    const { href, origin, pathname, hash } = location;
    browser = new RemoteBrowser({ link: href, name, businessCodecs });
    await browser.pair();
    const computerId = new URLSearchParams(hash.slice(1)).get('computerId')!;
    const pairing: Pairing = { link: `${origin}${pathname}#computerId=${computerId}`, keys: browser.keys };
    localStorage.setItem(STORED, JSON.stringify(pairing));
    // Takes the pairing data out of the address bar without a reload. It comes after the storing,
    // so a failure before this leaves the link in place.
    history.replaceState(null, '', pathname);
    follow();
  }

  /** Whether this browser was paired before. */
  function comeBack(): boolean {
    const stored = localStorage.getItem(STORED);
    if (!stored) return false;
    // The stored link and keys stand in for a new pairing, so no name is needed here.
    browser = new RemoteBrowser({ ...(JSON.parse(stored) as Pairing), businessCodecs });
    follow();
    return true;
  }

  function follow(): void {
    state.phase = 'connecting';
    browser.follow({
      snapshot: (snapshot) => void takeSnapshot(snapshot as RemoteWorkspaceSnapshot),
      event: (event) => takeEvent(event as RemoteEvent),
      refused() {
        // Otherwise the next comeBack() would start again with keys that have been refused.
        localStorage.removeItem(STORED);
        Object.assign(state, { phase: 'unpaired', problem: 'This browser has no access any more.' });
      },
    });
  }

  // Runs for each snapshot that arrives and reads the lists and the open chat anew, since events
  // may have been missed in between.
  async function takeSnapshot({ runtimes }: RemoteWorkspaceSnapshot): Promise<void> {
    state.phase = 'connected';
    // Only the text about the lost relay is outdated now; another problem stays visible.
    if (state.problem === texts.relay_unavailable) state.problem = '';
    // The phase is checked at the end of the connection because a refusal may have set "unpaired"
    // by then, which must not turn back into "connecting".
    void browser.connection.ended.then(() => {
      if (state.phase === 'connected') state.phase = 'connecting';
    });
    state.runtimes = Object.fromEntries(runtimes.map((runtime) => [runtime.session.nativeSessionId, runtime]));
    // The last two write into the state themselves, so only the first two results are picked up.
    const [{ suppliers, newSessionSelection: usual }, { items: projects }] = await Promise.all([
      ask('listExecutionSelectionOptions', {}),
      ask('listProjects', { pageSize: 100 }),
      readSessions(),
      readTurns(),
    ]);
    Object.assign(state, { suppliers, usual, projects });
  }

  // The order matters: a changed snapshot is stored before the runtime is looked up, so the first
  // event of a new session finds its runtime. Events for a session without a known runtime are
  // dropped after that.
  function takeEvent(event: RemoteEvent): void {
    if (event.type === 'session_index.invalidated' || event.type === 'title.changed') void readSessions();
    if (!('session' in event) || !event.session) return;
    const { nativeSessionId } = event.session;
    if (event.type === 'runtime.snapshot.changed') state.runtimes[nativeSessionId] = event.snapshot;
    const runtime = state.runtimes[nativeSessionId];
    if (!runtime) return;
    if (event.type === 'interaction.changed') runtime.interactions = event.interactions;
    if (event.type === 'turn.started') runtime.currentTurn = event.turn;
    if (event.type === 'turn.completed' && isOpen(event.session)) void readTurns();
    // Without a current turn the changes below land in a throwaway array and have no effect.
    const items = runtime.currentTurn?.items ?? [];
    if (event.type === 'item.started' || event.type === 'item.completed') {
      // A known item is replaced where it stands; for an unknown one, place is -1 and the splice
      // at the end of the list removes nothing and appends. So a completed item takes the place of
      // its started one.
      const place = items.findIndex(({ itemId }) => itemId === event.item.itemId);
      items.splice(place < 0 ? items.length : place, 1, event.item);
    }
    if (event.type === 'item.delta') {
      // A delta extends the last text part. When the message has no part yet, or ends with one of
      // another type, the delta opens a new text part. Items other than assistant messages take no
      // deltas.
      const item = items.find(({ itemId }) => itemId === event.itemId);
      if (item?.type !== 'assistant_message') return;
      const last = item.parts.at(-1);
      if (last?.type === 'text') last.text += event.delta.text;
      else item.parts.push({ type: 'text', text: event.delta.text });
    }
  }

  const isOpen = (session: RemoteSessionRef): boolean => session.nativeSessionId === state.open?.nativeSessionId;

  async function readSessions(): Promise<void> {
    state.sessions = (await ask('listSessions', { scope: 'all_recent', pageSize: 100 })).items;
  }

  async function readTurns(): Promise<void> {
    const session = state.open;
    if (!session) return;
    const { turns } = await ask('listMessages', { session, itemsView: 'full' });
    // Another session may have been opened while the answer was on its way; a late answer must not
    // overwrite its turns.
    if (isOpen(session)) state.turns = turns;
  }

  // Without a session this leaves an empty page for a new chat. The old turns go at once, before
  // the new ones have been read.
  async function openSession(session?: RemoteSessionRef): Promise<void> {
    state.open = session;
    state.turns = [];
    await readTurns();
  }

  async function send(
    text: string,
    files: readonly File[],
    choice: { supplierId: string; modelId: string; projectId?: string },
  ): Promise<void> {
    const { open } = state;
    // Checked before anything is asked of the computer, so a file that is too large leaves no
    // draft behind.
    if (files.some(({ size }) => size > remoteRelayLimits.uploadFileBytes)) throw new Error('payload_too_large');
    // The choice of model and project counts only for a new chat; an open session is addressed as
    // it is.
    const target = open
      ? { session: open }
      : { draftId: (await ask('createDraftSession', { ...operation(), ...choice, permissionMode: 'ask' })).draftId };
    const resourceIds: string[] = [];
    // All of them may be more than the computer takes at once.
    for (const file of files) {
      // Slashes, backslashes and control characters become "_": "a/b.txt" is sent as "a_b.txt".
      const name = file.name.replace(/[\\/\p{Cc}]/gu, '_');
      resourceIds.push(...(await browser.upload(target, [[name, await file.bytes()]])));
    }
    // The new session is opened afterwards only if the user has opened no other one in the
    // meantime.
    const sent = await ask('submitMessage', { ...operation(), ...target, text, resourceIds }).catch(
      ({ message }: Error) => {
        // With the connection the answer is lost, and perhaps not the message.
        throw new Error(Object.hasOwn(ENDINGS, message) ? 'operation_result_unknown' : message);
      },
    );
    if (sent.status === 'acceptance_unknown') throw new Error(sent.error.message);
    // It is sent, also when its history cannot be read yet: the end of the turn reads it again.
    if (!open && !state.open) await openSession(sent.session).catch(() => {});
  }

  // Answers go to the session that is open, so there has to be one.
  async function answer({ interactionId }: RemoteInteractionRequest, response: InteractionResponse): Promise<void> {
    await ask('respondToInteractionRequest', { ...operation(), session: state.open!, interactionId, response });
  }

  // Needs a runtime with a current turn.
  async function stop({ session, runtimeInstanceId, currentTurn }: RemoteRuntimeSnapshot): Promise<void> {
    await ask('cancelTurn', { ...operation(), session, runtimeInstanceId, turnId: currentTurn!.turnId });
  }

  async function download({ resourceId, name, capability }: RemoteResource): Promise<void> {
    // An expired capability gets one more try: the turns of the open session are read again and
    // searched for the same resource. If it isn't there, the first failure is reported; a second
    // failure is passed on as it is.
    const content = await browser.download(capability!).catch(async (failure: Error) => {
      if (failure.message !== 'resource_expired') throw failure;
      // What was shown some minutes ago opens no file any more.
      await readTurns();
      const renewed = findFile(state.turns, resourceId)?.capability;
      if (!renewed) throw failure;
      return browser.download(renewed);
    });
    const url = URL.createObjectURL(new Blob([content]));
    // The link needs no place in the document to be clicked. Its URL lives on for ten seconds, so
    // the browser can still read from it after the click.
    Object.assign(document.createElement('a'), { href: url, download: name }).click();
    setTimeout(() => URL.revokeObjectURL(url), 10_000);
  }

  /** Says what went wrong, whatever was tried. */
  const trying =
    <Input extends unknown[]>(deed: (...input: Input) => Promise<void>) =>
    async (...input: Input): Promise<boolean> => {
      state.problem = '';
      try {
        await deed(...input);
        return true;
      } catch (failure) {
        const { message } = failure as Error;
        // Two lookups: "connection_lost" becomes "relay_unavailable" and then its text. A message
        // unknown to both tables is shown as it is.
        state.problem = texts[ENDINGS[message] ?? message] ?? message;
        return false;
      }
    };

  return {
    state,
    comeBack,
    pair: trying(pair),
    openSession: trying(openSession),
    send: trying(send),
    answer: trying(answer),
    stop: trying(stop),
    download: trying(download),
  };
}
