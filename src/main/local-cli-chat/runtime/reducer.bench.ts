/** Whether an event costs more, the longer the conversation has grown. */
import type { UnifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import type { RuntimeInput } from '../adapters/unified/runtime-inputs.ts';
import { BatchingEventOutlet } from './event-outlet.ts';
import { newReducer } from './testing/folded-session.ts';

export async function benchReducer(report: (what: string, ratio: number, goal?: number) => void): Promise<void> {
  for (const isOneTurn of [true, false]) {
    const ratio = millisecondsOfLast100(10_000, isOneTurn) / millisecondsOfLast100(100, isOneTurn);
    const where = isOneTurn ? 'one turn' : 'many turns';
    report(`folding an event after 10,000 items in ${where}, beside one after 100`, ratio, 1.5);
  }
}

/** Of the fastest rounds: what the collector and the compiler do in between does not count. */
function millisecondsOfLast100(count: number, isOneTurn: boolean): number {
  const runs = Array.from({ length: 5 }, () => {
    const addItem = conversation(isOneTurn);
    for (let index = 0; index < count - 100; index++) addItem(index);
    const from = performance.now();
    for (let index = count - 100; index < count; index++) addItem(index);
    return performance.now() - from;
  });
  return Math.min(...runs);
}

/** Each step adds an answer that streams in, or a tool with its result. */
function conversation(isOneTurn: boolean): (index: number) => void {
  const outlet = new BatchingEventOutlet();
  outlet.setSink(() => {});
  const reducer = newReducer();
  const say = (input: RuntimeInput): void => outlet.emit(reducer.apply(input));
  let turnId = 'turn-0';

  return (index) => {
    if (!isOneTurn && index % 10 === 0) {
      say({ type: 'turn.completed', turnId, status: 'completed' });
      turnId = `turn-${index}`;
      say({ type: 'turn.started', turn: { turnId, status: 'running', itemsView: 'full', items: [] } });
    }
    const itemId = `item-${index}`;
    const common = { itemId, turnId, status: 'running' } as const;
    const item: UnifiedContentItem =
      index % 2 === 0
        ? { ...common, type: 'tool_call', callId: itemId, toolName: 'Read', actor: 'tool' }
        : { ...common, type: 'assistant_message', parts: [], stage: 'progress' };
    say({ type: 'item.started', turnId, item });
    if (item.type === 'assistant_message') {
      for (let word = 0; word < 20; word++) {
        say({ type: 'item.delta', turnId, itemId, delta: { kind: 'text', text: 'word ' } });
      }
    }
    say({ type: 'item.completed', turnId, item: { ...item, status: 'completed' } });
  };
}
