/** What messages are made of, and what an agent asks while it works. */
import {
  checkedFirst,
  defineCodec,
  identifierValue,
  listOf,
  oneOf,
  optional,
  record,
  TEXT_MAXIMUM,
  variant,
} from '../codec.ts';
import type { Infer } from '../codec.ts';
import { boolean, finiteNumber, identifier, name, text } from '../values.ts';

/** A handle that the host gives out for a local file, folder or image. */
export const resourceDescriptor = record({
  resourceId: identifier,
  kind: oneOf('file', 'directory', 'image'),
  name,
  displayPath: optional(text),
  localPath: optional(identifier),
  mimeType: optional(identifier),
  sizeBytes: optional(finiteNumber),
  preview: oneOf('none', 'image', 'text'),
  availability: oneOf('available', 'missing', 'changed', 'denied'),
});
export interface ResourceDescriptor extends Infer<typeof resourceDescriptor> {}
export const resourceDescriptorCodec = defineCodec(resourceDescriptor);

export const messagePart = variant(
  'type',
  {
    text: record({ type: oneOf('text'), text }),
    resource: record({ type: oneOf('resource'), resource: resourceDescriptor }),
  },
  'unknown message part type',
);
export type MessagePart = Infer<typeof messagePart>;

export const fileChange = record({
  changeType: oneOf('created', 'modified', 'overwritten', 'moved', 'deleted'),
  resource: resourceDescriptor,
  previousResource: optional(resourceDescriptor),
  diff: optional(text),
});
export interface FileChange extends Infer<typeof fileChange> {}

// ---- Prompts of an agent ----

export const interactionSubject = oneOf(
  'command_execution',
  'file_change',
  'permission_profile',
  'plan_exit',
  'tool',
  'other',
);
export type InteractionSubject = Infer<typeof interactionSubject>;

export const permissionScope = oneOf('once', 'session');
export type PermissionScope = Infer<typeof permissionScope>;

const permissionFor = <const Subject extends InteractionSubject>(subject: Subject) => ({
  interactionId: identifier,
  kind: oneOf('permission'),
  subject: oneOf(subject),
  scopes: listOf(permissionScope),
  reason: optional(text),
  expiresAt: optional(identifier),
});
const permissionRequest = variant('subject', {
  command_execution: record({
    ...permissionFor('command_execution'),
    command: optional(text),
    workingDirectory: optional(text),
  }),
  /** `diff`: what is going to happen to the files, as far as the agent tells it. */
  file_change: record({ ...permissionFor('file_change'), targetPath: optional(text), diff: optional(text) }),
  permission_profile: record(permissionFor('permission_profile')),
  plan_exit: record(permissionFor('plan_exit')),
  /** `input`: with what the tool is called, as JSON. */
  tool: record({ ...permissionFor('tool'), toolName: optional(text), input: optional(text) }),
  other: record({ ...permissionFor('other'), toolName: optional(text) }),
});

/** What an answer carries: the text of an option, or what the user wrote. */
const answerValue = identifierValue(TEXT_MAXIMUM);

const interactionQuestion = record({
  questionId: identifier,
  header: optional(text),
  prompt: text,
  secret: boolean,
  options: optional(listOf(record({ value: answerValue, label: text, description: optional(text) }))),
});
export interface InteractionQuestion extends Infer<typeof interactionQuestion> {}

const otherRequest = variant(
  'kind',
  {
    question: record({
      interactionId: identifier,
      kind: oneOf('question'),
      title: optional(text),
      prompt: text,
      questions: listOf(interactionQuestion),
      expiresAt: optional(identifier),
    }),
    confirmation: record({
      interactionId: identifier,
      kind: oneOf('confirmation'),
      subject: optional(interactionSubject),
      title: text,
      prompt: text,
      confirmLabel: optional(text),
      cancelLabel: optional(text),
      expiresAt: optional(identifier),
    }),
    mcp_elicitation: record({
      interactionId: identifier,
      kind: oneOf('mcp_elicitation'),
      serverName: optional(identifier),
      prompt: text,
      expiresAt: optional(identifier),
    }),
  },
  'unknown interaction request kind',
);

export const interactionRequest = checkedFirst(
  { interactionId: identifier },
  variant('kind', { permission: permissionRequest }, checkedFirst({ prompt: text }, otherRequest)),
);
export type InteractionRequest = Infer<typeof interactionRequest>;
export type InteractionRequestOf<Kind extends InteractionRequest['kind']> = Extract<InteractionRequest, { kind: Kind }>;

export const interactionResponse = variant(
  'kind',
  {
    permission: record({ kind: oneOf('permission'), decision: oneOf('allow_once', 'allow_session', 'deny') }),
    question: record({
      kind: oneOf('question'),
      answers: listOf(record({ questionId: identifier, values: listOf(answerValue) })),
    }),
    confirmation: record({ kind: oneOf('confirmation'), confirmed: boolean }),
    mcp_elicitation: record({ kind: oneOf('mcp_elicitation'), action: oneOf('accept', 'decline') }),
  },
  'unknown interaction response kind',
);
export type InteractionResponse = Infer<typeof interactionResponse>;
export const interactionResponseCodec = defineCodec(interactionResponse);
