/*
 * Brings each message to the active agents of its channel and lets those who are asked answer with
 * scripted words. take starts one #deliver for each agent, which passes first the delivery queue
 * and then the turn queue, both keyed by the agent's id; in its turn the agent is woken, reads
 * and, if asked, goes through #answer and #say. An expected failure travels up as a TurnFailure
 * and ends in the message's progress. Waits go through #pause, so stop ends them all.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { KeyedSerialQueue } from '#app-shared/base/queues.ts';
import type { Answer, Part } from '../models/conversation.ts';
import { teamAnswers } from '../models/team.ts';
import { placeAgent, setWork } from './agent-placement.ts';
import { readUpTo } from './channel-members.ts';
import type { Hubs } from './hubs.ts';
import { doDuty } from './main-agent.ts';
import { addRecipients, moveDelivery, moveProcessing } from './message-progress.ts';
import type { Agent } from './records/agents.ts';
import type { Channel, Delivery, Message, ProcessingItem } from './records/conversations.ts';
import { machinesOf, type Workspace } from './records/workspace.ts';
import { withTrace, writeMessage } from './write-message.ts';

export interface AgentTurnOptions {
  /** Whether the agents answer by themselves; true when absent. */
  agentsAnswer?: boolean;
  /** How long each of their steps takes. */
  agentStepMs?: number;
}

interface Turn {
  workspace: Workspace;
  channel: Channel;
  message: Message;
  agent: Agent;
}

/**
 * An end of a turn that people are told about: #deliver records its reason, while other errors are
 * thrown on.
 */
class TurnFailure extends Error {
  readonly reason: NonNullable<ProcessingItem['failureReason']>;

  constructor(reason: NonNullable<ProcessingItem['failureReason']>) {
    super(reason);
    this.reason = reason;
  }
}

const BACKGROUND_MS = 20_000;
const FAILURES: Record<number, ProcessingItem['failureReason']> = { 401: 'auth_error', 429: 'quota_exceeded' };

/** Brings the messages of people to the agents of their channels, who answer one after another. */
export class AgentTurns {
  readonly #hubs: Hubs;
  readonly #isOn: boolean;
  readonly #stepMs: number;
  /**
   * Two queues, so that a message can be delivered and shown as waiting while the agent is still
   * busy with an earlier one.
   */
  readonly #deliveries = new KeyedSerialQueue<string>();
  readonly #turns = new KeyedSerialQueue<string>();
  /**
   * Channels of delivered messages whose turn has not begun, oldest first; a channel stands here
   * once for each message.
   */
  readonly #waiting = new Map<Agent, string[]>();
  /** What an agent is busy with. */
  readonly #running = new Map<string, AbortController>();
  readonly #end = new AbortController();

  constructor(hubs: Hubs, { agentsAnswer = true, agentStepMs = 400 }: AgentTurnOptions) {
    this.#hubs = hubs;
    this.#isOn = agentsAnswer;
    this.#stepMs = agentStepMs;
  }

  take(workspace: Workspace, channel: Channel, message: Message): void {
    const agents = workspace.agents.filter(
      ({ id, archiveStatus }) => archiveStatus === 'active' && channel.members.some(({ memberId }) => memberId === id),
    );
    // Comes before #deliver, which looks up each agent's delivery at once and relies on finding
    // it. It happens even when the agents do not answer.
    addRecipients(channel, message, agents);
    if (!this.#isOn) return;
    const asked = askedAgents(message, agents);
    // All these agents receive the message, but only those asked answer. If none does, or the
    // channel has no agent, the sender is told.
    const turns = agents.map((agent) => this.#deliver({ workspace, channel, message, agent }, asked.includes(agent)));
    void Promise.all(turns).then((answers) => {
      if (!answers.includes(true)) this.#tellSilence(channel, message);
    });
  }

  /** Brings a message once more to an agent whom it did not reach. */
  retry(workspace: Workspace, channel: Channel, message: Message, { agentId }: Delivery): void {
    const agent = workspace.agents.find(({ id }) => id === agentId);
    // Counts as asked, so the agent answers even if the message was not meant for it at first.
    if (agent) void this.#deliver({ workspace, channel, message, agent }, true);
  }

  abort(agentId: string): void {
    // Does nothing unless the agent is answering right now; messages still waiting for it keep
    // their place.
    this.#running.get(agentId)?.abort(new TurnFailure('turn_failed'));
  }

  stop(): void {
    this.#end.abort();
  }

  /** Answers whether the agent has answered. */
  async #deliver(turn: Turn, isAsked: boolean): Promise<boolean> {
    const { workspace, channel, message, agent } = turn;
    const delivery = channel.deliveries.get(message.id)!.findLast(({ agentId }) => agentId === agent.id)!;
    const move = (status: ProcessingItem['status'], reason?: ProcessingItem['failureReason']): void =>
      moveProcessing(this.#hubs, channel, message.id, agent.id, status, reason);
    try {
      await this.#deliveries.run(agent.id, async () => {
        await this.#pause();
        // Looks again after each step for as long as the computer is away. Later messages to this
        // agent wait behind this one.
        while (isCutOff(workspace, agent)) await this.#pause();
        if (agent.placementStatus === 'gone' || agent.placementStatus === 'killing') {
          moveDelivery(this.#hubs, channel, delivery, {
            status: 'failed',
            reason: 'lifecycle_stopped',
            retryAvailable: true,
          });
          throw new TurnFailure('agent_gone');
        }
        moveDelivery(this.#hubs, channel, delivery, { status: 'delivered', evidence: 'actual' });
        move('queued');
        this.#enqueue(agent, channel.id);
      });
      return await this.#turns.run(agent.id, async () => {
        // Takes off the entry that #enqueue added for this message; this holds because turns begin
        // in the order of delivery.
        this.#waiting.get(agent)?.shift();
        await this.#wake(workspace, agent);
        move('processing');
        readUpTo(this.#hubs, channel, agent.id, message.seq);
        if (isAsked) await this.#answer(turn);
        move('processed');
        return isAsked;
      });
    } catch (error) {
      // After stop the pending waits reject, which is no failure of the message, so its progress
      // stays as it was.
      if (error instanceof TurnFailure) move('failed', error.reason);
      else if (!this.#end.signal.aborted) throw error;
      return false;
    }
  }

  async #wake(workspace: Workspace, agent: Agent): Promise<void> {
    if (agent.placementStatus === 'alive') return;
    placeAgent(this.#hubs, workspace, agent, 'spawning');
    await this.#pause();
    placeAgent(this.#hubs, workspace, agent, 'alive');
  }

  async #answer(turn: Turn): Promise<void> {
    const { workspace, channel, message, agent } = turn;
    const controller = new AbortController();
    this.#running.set(agent.id, controller);
    // Bound to this turn, so that abort ends the wait in progress and not only the next one.
    const pause = (ms?: number): Promise<void> => this.#pause(ms, controller.signal);
    const work = (status: Agent['workStatus']): void => this.#work(turn, status);
    try {
      work('starting');
      await pause();
      work('thinking');
      await pause();
      const duty = agent.isMain ? doDuty(this.#hubs, workspace, channel, message) : undefined;
      const answers = duty
        ? [{ parts: [{ type: 'text', text: duty } as const] }]
        : teamAnswers(message.content ?? '', agent);
      for (const answer of answers) await this.#say(turn, answer, work, pause);
    } catch (error) {
      // An aborted wait rejects with a general AbortError; the reason given to abort is the
      // TurnFailure that #deliver understands.
      throw controller.signal.aborted ? controller.signal.reason : error;
    } finally {
      this.#running.delete(agent.id);
      agent.sessionTurnCount += 1;
      agent.sessionContextTokens += 1500;
      work('idle');
    }
  }

  async #say(
    turn: Turn,
    { parts, waitMs = 0, wordMs = 0, failure, breaksOff }: Answer,
    work: (status: Agent['workStatus']) => void,
    pause: (ms?: number) => Promise<void>,
  ): Promise<void> {
    await pause(waitMs);
    // Thrown before the first part, so nothing of this answer is written. Status 429 gives
    // quota_exceeded, 500 gives upstream_error.
    if (failure) throw new TurnFailure(FAILURES[failure.status] ?? 'upstream_error');
    if (breaksOff) throw new TurnFailure('network_error');
    const { agent, channel, message } = turn;
    for (const part of parts) {
      if (part.type === 'tool') {
        if (isInBackground(part)) this.#workInBackground(turn, part.name);
        work('tool_call');
        await pause();
        work('thinking');
      }
      if (part.type !== 'text') continue;
      // The text appears in one piece after the time its words take: 40 words at 150 ms wait 6000
      // ms. Thinking is passed over.
      await pause(part.text.split(' ').length * wordMs);
      writeMessage(this.#hubs, channel, {
        senderType: 'agent',
        senderId: agent.id,
        senderName: agent.name,
        content: part.text,
        threadRootId: message.threadRootId,
        metadata: withTrace(undefined, { traceId: traceIdOf(message), triggerMessageId: message.id }),
      });
    }
  }

  #workInBackground({ workspace, agent }: Turn, description: string): void {
    const task = { taskType: 'shell', description };
    // Outlives the turn and its abort; only stop ends the wait early. The task is later removed by
    // identity, so another with the same description stays.
    agent.backgroundTasks = [...agent.backgroundTasks, task];
    void this.#pause(BACKGROUND_MS).then(
      () => {
        agent.backgroundTasks = agent.backgroundTasks.filter((other) => other !== task);
        // The status stays the same; the call only tells the shorter list.
        setWork(this.#hubs, workspace, agent, agent.workStatus, agent.workChannelId);
      },
      () => {},
    );
  }

  /** The agent hears of one more channel that waits for it. */
  #enqueue(agent: Agent, channelId: string): void {
    this.#waiting.set(agent, [...(this.#waiting.get(agent) ?? []), channelId]);
  }

  #work({ workspace, channel, agent }: Turn, status: Agent['workStatus']): void {
    const waiting = this.#waiting.get(agent) ?? [];
    // Set before setWork, which reads these fields from the agent for its event.
    Object.assign(agent, {
      workQueueDepth: waiting.length || null,
      workNextChannelId: waiting[0] ?? null,
      workQueuedChannelIds: waiting.length > 0 ? [...waiting] : null,
    });
    setWork(this.#hubs, workspace, agent, status, status === 'idle' ? null : channel.id);
    const news = { channelId: channel.id, agentId: agent.id, status, statusDisplay: status.replace('_', ' ') };
    const member = channel.members.find(({ memberId }) => memberId === agent.id);
    if (member) Object.assign(member, { agentStatus: news.status, agentStatusDisplay: news.statusDisplay });
    this.#hubs.tell(channel.id, 'AgentStatusChanged', news);
  }

  #tellSilence(channel: Channel, { senderId, clientRequestId }: Message): void {
    this.#hubs.push('messaging', senderId, 'ChannelResponseUnavailable', { channelId: channel.id, clientRequestId });
  }

  #pause(ms = this.#stepMs, signal?: AbortSignal): Promise<void> {
    const signals = [this.#end.signal, ...(signal ? [signal] : [])];
    // With ref false a wait does not keep the process running by itself.
    return wait(ms, undefined, { signal: AbortSignal.any(signals), ref: false });
  }
}

/** Those who are mentioned, else those whose names are said, else the main agent. */
function askedAgents({ content = '', mentions = [] }: Message, agents: readonly Agent[]): Agent[] {
  // Mentions that fit no agent here fall through to the names, which match anywhere in the text
  // regardless of case. Without a main agent, the first one takes its place.
  const mentioned = agents.filter(({ id }) => mentions.some(({ mentionedId }) => mentionedId === id));
  if (mentioned.length > 0) return mentioned;
  const named = agents.filter(({ name }) => content.toLowerCase().includes(name.toLowerCase()));
  if (named.length > 0) return named;
  return agents.filter(({ isMain }, place) => isMain || (place === 0 && !agents.some((agent) => agent.isMain)));
}

/** Its computer was there and is no longer: the message waits for it. */
function isCutOff(workspace: Workspace, { machineId }: Agent): boolean {
  const machine = machinesOf(workspace).find((one) => one.machineId === machineId);
  // A computer that was never linked, or is not known, does not hold the message up.
  return machine?.status === 'offline' && machine.linkedAt !== null;
}

const isInBackground = ({ input }: Extract<Part, { type: 'tool' }>): boolean =>
  typeof input === 'object' && input['run_in_background'] === true;

const traceIdOf = ({ metadata = '{}' }: Message): string | undefined =>
  (JSON.parse(metadata) as { varluneTrace?: { traceId?: string } }).varluneTrace?.traceId;
