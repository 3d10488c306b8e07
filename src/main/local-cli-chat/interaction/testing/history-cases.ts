/** Histories that broke a rule once, or break one as soon as a safeguard is left out. */
export const cases: Record<string, string> = {
  'the user pauses and continues the queue while the agent takes a message':
    'submit a, admit-succeeds, launch-succeeds, submit a, admit-succeeds, pause-queue a, continue-queue a, send-succeeds',
  'the queue is paused before its message is sent': 'submit a, admit-succeeds, pause-queue a',
  'the user cancels a message while the agent takes it':
    'submit a, admit-succeeds, launch-succeeds, cancel-queue a, send-succeeds, begin-turn a',
  'one message is submitted twice at once': 'submit-twice a, admit-succeeds, admit-succeeds, launch-succeeds',
  'a message arrives just when the dispatcher comes to rest':
    'submit a, admit-succeeds, change-fields, launch-succeeds a 1, admit-succeeds, cancel-queue a 5, submit a 1',
  'the agent reports an error while nothing runs': 'submit a, admit-succeeds, launch-succeeds, stray-error a',
  'the agent begins a turn of its own while it starts':
    'submit a, admit-succeeds, crash a 1, launch-succeeds, begin-turn a',
  'the agent ends its turn before it has accepted the message':
    'submit a, admit-succeeds, launch-succeeds, submit a, admit-succeeds, begin-turn a, complete-turn a, begin-turn a',
  'the agent ignores a cancelled turn':
    'submit a, admit-succeeds, launch-succeeds, send-succeeds, begin-turn a, go-deaf a',
  'the answer of a dead agent arrives when the next one runs':
    'submit a, admit-succeeds, launch-succeeds, crash a, submit a, admit-succeeds, launch-succeeds, send-succeeds',
  'the agent dies right after it accepted a cancelled message':
    'submit a, admit-succeeds, launch-succeeds, cancel-queue a, send-succeeds a 1, crash a 1',
  'a dead agent still speaks': 'submit a, admit-succeeds, launch-succeeds, crash a, late-event',
  'a dying agent speaks while its end is told':
    'submit a, admit-succeeds, launch-succeeds, late-event a event, crash a',
  'the agent dies before its launch is answered': 'submit a, admit-succeeds, crash a, launch-succeeds a, crash a 2',
  'the configuration changes while the agent takes a message':
    'submit a, admit-succeeds, launch-succeeds, change-fields, stop-succeeds',
  'the configuration changes before the first message of a new chat':
    'change-fields a event, submit-draft a 13, admit-succeeds, launch-succeeds, stop-succeeds, launch-succeeds, send-fails',
  'a restart cuts off a turn that the agent began by itself':
    'submit a, admit-succeeds, change-fields a event, launch-succeeds a 2, submit a, begin-turn a, interrupt-turn a',
  'the agent begins a turn just before it is put to sleep': 'submit a, admit-succeeds, begin-turn a, sleep a 1',
  'a process outlives its forced stop':
    'submit a, admit-succeeds, change-fields, launch-succeeds, stop-fails, kill-fails, submit a, admit-succeeds',
  'a process that outlived its forced stop goes on working':
    'submit a, admit-succeeds, launch-succeeds, send-succeeds, cancel-turn a, wait-5s, stop-fails, kill-fails, begin-turn a, interrupt-turn a, stray-error a',
  'a waiting message needs the place of a process that outlived its stop':
    'submit a, submit a 2, admit-succeeds, change-fields, admit-succeeds a event, launch-succeeds a 5, admit-succeeds, stop-fails a 3, kill-fails',
  'the user signs out while a process starts': 'submit a, admit-succeeds, sign-out',
  'the user signs out while a starting agent asks something':
    'submit a, admit-succeeds, begin-turn a, question a, sign-out, launch-succeeds',
  'the user signs out while a message is checked': 'submit a, sign-out, admit-succeeds, launch-succeeds',
  'the next user opens a session whose old process still stops':
    'submit a, admit-succeeds, launch-succeeds, sign-out, sign-in, submit a, admit-succeeds, stop-succeeds',
  'a receiver of an event causes another while text is held':
    'submit a, admit-succeeds, launch-succeeds, begin-turn a, cancel-queue a event, say-text a, send-succeeds',
  'the agent is slow to accept a message and works on it already':
    'submit a, admit-succeeds, launch-succeeds, wait-10s, wait-10s, wait-10s, begin-turn a, wait-10s, wait-10s, wait-10s, submit a, admit-succeeds',
  'the agent ends a cancelled turn while its process is being stopped':
    'submit a, admit-succeeds, launch-succeeds, send-succeeds, begin-turn a, submit a, admit-succeeds, cancel-turn a, wait-5s, complete-turn a, stop-succeeds',
  'a cancelled turn has ended when the agent refuses to cancel it':
    'submit a, admit-succeeds, launch-succeeds, begin-turn a 5, change-supplier a 3, cancel-turn a 1, change-fields, complete-turn a 5, interrupt-stays-unclear',
  'the agent answers neither the interrupt nor the stop':
    'submit a, admit-succeeds, launch-succeeds, send-succeeds, submit a, admit-succeeds, go-deaf a',
  'the agent begins a turn between the wish to restart it and the restart':
    'submit a, admit-succeeds, change-fields, pause-queue a, launch-succeeds a 5, change-model a 1, begin-turn a',
  'the next user sends a message twice while the old process starts':
    'submit a, admit-succeeds a 2, submit a, sign-out, sign-in, submit a, submit a 5',
  'a server is switched off and on again while it is taken away':
    'submit a, admit-succeeds, crash a 21, launch-succeeds, switch-server a 2, launch-succeeds, servers-succeeds, switch-server a 21',
  'two suppliers are deleted at once while a restart fails':
    'submit a, admit-succeeds, launch-succeeds, send-fails, change-fields a 5, stop-succeeds a 2, submit a 2, launch-stays-unclear, remove-supplier a 13, remove-supplier a',
  'the deletion of a session is given up while a message starts its agent':
    'submit a, submit a, admit-succeeds, launch-succeeds, send-succeeds, cancel-turn a, wait-10s a 0, stop-succeeds a 8, crash a 21, admit-succeeds, launch-succeeds a 2, delete a',
  'a model is deleted while the agent starts for a message':
    'submit-temporary b, submit a, submit b, admit-stays-unclear a 21, admit-succeeds b, crash a, admit-fails b 13, submit a 5, launch-succeeds b, admit-succeeds b 13, launch-succeeds a, remove-supplier a, launch-succeeds b 5, launch-stays-unclear b 3',
  'a model is deleted while a change of its supplier still stops another session':
    'submit a, admit-succeeds, launch-succeeds, send-fails, submit b, admit-succeeds, launch-succeeds b 0, crash b, change-fields, remove-supplier b',
  'the agent begins a turn while it starts, and another model is waiting':
    'submit b, submit b 2, submit-temporary a, submit b 8, admit-succeeds a, crash b 3, submit a 5, admit-succeeds a, launch-succeeds a, begin-turn b, change-supplier b event, launch-succeeds a 13, change-model b 3',
  'a turn that kept the agent from another supplier ends just before the next message is handed over':
    'change-servers b event, submit a 13, admit-succeeds a 13, submit-twice b, launch-succeeds a 2, admit-succeeds b, begin-turn a, change-supplier a, servers-fails b 13, complete-turn a',
  'a process does not start': 'submit a, admit-succeeds, launch-fails',
};
