/*
 * Gives a workspace and its accounts something to look at: conversations, an audit log, memories,
 * a notice and payments. furnishWorkspace fills what everybody shares, and furnishAccount adds
 * what belongs to one person. The past messages are stored without hubs, while joining the new
 * group and the notice do go through them. The steps build on each other: members have to be in a
 * channel before its history is told, and the audit log needs the first message of that history.
 */
import { addMember } from './channel-members.ts';
import type { Hubs } from './hubs.ts';
import { writeNotice } from './notice-routes.ts';
import type { Account, PaymentRecord } from './records/account.ts';
import { createAuditLog } from './records/audit.ts';
import { type Channel, createGroup, type Member } from './records/conversations.ts';
import { daysFromNow, hoursFromNow, stableId } from './records/ids.ts';
import { createMemory } from './records/memories.ts';
import { mainAgentOf, personAsMember, type Workspace } from './records/workspace.ts';
import { storeMessage } from './write-message.ts';

const AUDIT_EVENTS = 120;

/** Who said what, and how many hours ago; "> " is a reply to the message before. */
const HISTORY: Record<string, [writer: string, hoursAgo: number, text: string][]> = {
  Launch: [
    ['Noor', 50, 'The launch is on Friday. What is still open?'],
    ['Varlune', 49.9, 'Three things: the **newsletter**, the price list and the pictures.'],
    ['Writer', 49.5, 'The newsletter is ready to be read:\n\n> *Something new begins on Friday.*'],
    ['Noor', 49, '> I like it. Shorter, please.'],
    ['Writer', 48.9, '> Done: “Friday. Something new.”'],
    [
      'Reviewer',
      26,
      'I found two prices that differ:\n\n| Item | List | Page |\n| --- | --- | --- |\n| Pro | 20 | 20 |\n| Plus | 50 | 55 |',
    ],
    ['Noor', 3, 'Thank you, I have changed the page.'],
    ['Varlune', 2.9, 'Then only the pictures are left.'],
  ],
  'Reading circle': [
    ['Noor', 30, 'This month: a book about harbours.'],
    ['Researcher', 29, 'There are three good ones. The shortest has 120 pages.'],
    ['Noor', 28, 'The shortest, then.'],
  ],
};

/** Gives a new workspace a past, and a colleague. */
export function furnishWorkspace(hubs: Hubs, workspace: Workspace, colleague: Account): void {
  // Looked up before the circle is added; in a workspace without a group launch is undefined, and
  // the steps below allow for that.
  const [launch] = workspace.channels.filter(({ type }) => type !== 'dm');
  const circle = createGroup(`${workspace.id} circle`, workspace.agents, 'Reading circle');
  workspace.channels.push(circle);
  // The group starts with agents only, so the people have to join before tellHistory looks for
  // them by name. The first person becomes the owner.
  for (const [place, person] of workspace.people.entries())
    addMember(hubs, circle, { ...personAsMember(person), role: place === 0 ? 'owner' : 'member' });
  for (const channel of [launch, circle]) if (channel) tellHistory(channel);

  const main = mainAgentOf(workspace);
  // Has to come after the history, because before it the message whose id is handed over may not
  // exist.
  workspace.auditLog = createAuditLog(AUDIT_EVENTS, launch?.messages[0]?.id);
  workspace.memories = [
    createMemory({ scope: 'global', key: 'language', value: 'Answer in the language of the question.' }),
    createMemory({ scope: 'channel', channelName: 'Launch', key: 'date', value: 'The launch is on Friday.' }),
    ...['habits.md', 'notes/people.md'].map((key) =>
      createMemory({
        scope: 'agent',
        scopeId: main?.id,
        agentName: main?.name,
        key,
        value: `# ${key}\n\n- ${colleague.profile.displayName} reads everything twice.\n- Tables are better than long lists.`,
      }),
    ),
  ];
}

/** What only this person finds. */
export function furnishAccount(hubs: Hubs, account: Account): void {
  writeNotice(hubs, account, {
    titleText: '欢迎',
    messageText: '这是本机上的在线服务，一切都可以试用。',
    titleTextEn: 'Welcome',
    messageTextEn: 'This is an online service on your own computer. Try whatever you like.',
  });
  // The failed charge lies one day before a successful one, 66 and 65 days ago. The id is made
  // from the subscription and the number of days, so each payment of an account needs its own
  // number.
  account.paymentRecords.push(
    ...[5, 35, 65].map((daysAgo) => paymentOf(account, daysAgo, 'success')),
    paymentOf(account, 66, 'failed'),
  );
}

/**
 * Writes the lines listed under the channel's name; a channel with another name gets no messages.
 */
function tellHistory(channel: Channel): void {
  let root: string | undefined;
  for (const [writer, hoursAgo, text] of HISTORY[channel.name] ?? []) {
    // Every writer in HISTORY has to be a member under exactly that name, otherwise taking the
    // fields apart throws.
    const { memberId: senderId, memberType: senderType } = channel.members.find(
      ({ memberName }) => memberName === writer,
    ) as Member;
    // Only a marker at the very start counts, so the quotation inside the newsletter message does
    // not make it a reply.
    const isReply = text.startsWith('> ') && root !== undefined;
    const message = storeMessage(channel, {
      senderId,
      senderType,
      senderName: writer,
      content: isReply ? text.slice(2) : text,
      threadRootId: isReply ? root : undefined,
      creationTime: hoursFromNow(-hoursAgo),
    });
    if (!isReply) root = message.id;
  }
  const newest = channel.messages.at(-1)?.seq ?? 0;
  // Agents have read everything, while people are one message behind and so find something unread.
  for (const member of channel.members) member.lastReadSeq = member.memberType === 'agent' ? newest : newest - 1;
}

/**
 * Each period runs 30 days from its payment: the charge of 35 days ago covers the time until 5
 * days ago, where the next one begins.
 */
const paymentOf = ({ subscription }: Account, daysAgo: number, status: PaymentRecord['status']): PaymentRecord => ({
  id: stableId('payment', subscription.id, String(daysAgo)),
  subscriptionId: subscription.id,
  type: 'charge',
  status,
  amountUsd: subscription.amount,
  currency: subscription.currency,
  creationTime: daysFromNow(-daysAgo),
  billingPeriodStart: daysFromNow(-daysAgo),
  billingPeriodEnd: daysFromNow(30 - daysAgo),
  reason: status === 'failed' ? 'The card was declined' : null,
});
