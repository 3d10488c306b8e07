import { readFile } from 'node:fs/promises';
import { errorResult, type ResultEnvelope, succeeded } from '#shared-types/local-cli-chat/errors.ts';
import type { MessagePart } from '#shared-types/local-cli-chat/messages.ts';
import type { SessionRef, VendorType } from '#shared-types/local-cli-chat/session.ts';
import { callsCommand, formatAttachmentPathMarker, formatAttachmentReference } from './attachment-texts.ts';

export type ClaudeInputBlock =
  { type: 'text'; text: string } | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } };

export type CodexInputItem =
  | { type: 'text'; text: string; text_elements: [] }
  | { type: 'localImage'; path: string }
  | { type: 'skill'; name: string; path: string };

/** A message as the agent takes it. */
export type NativeInput = { session: SessionRef; operationId: string } & (
  { vendorType: 'claude_code'; content: ClaudeInputBlock[] } | { vendorType: 'codex'; content: CodexInputItem[] }
);

export interface NativeInputRequest<Owner> {
  vendorType: VendorType;
  session: SessionRef;
  operationId: string;
  /** The window or the paired browser that the attached files belong to. */
  owner: Owner;
  parts: MessagePart[];
  draftId?: string;
  /** The skill that the message calls, under its native name. */
  claudeSkill?: { name: string; argumentsText?: string };
  codexSkill?: { name: string; path: string; argumentsText?: string };
}

export interface ResolvedInputResource {
  resourceId: string;
  canonicalPath: string;
  name: string;
  kind: 'image' | 'file';
  mimeType: string;
  sizeBytes: number;
}

/** What the mapper needs of the registry of local resources. */
export interface InputResources<Owner> {
  resolveForInput(request: {
    owner: Owner;
    resourceIds: string[];
    draftId?: string;
    session?: SessionRef;
  }): Promise<ResultEnvelope<ResolvedInputResource[]>>;
}

type ResolvedPart = string | ResolvedInputResource;

/** Puts the parts of a message, with the files behind them, into the form of the agent that gets it. */
export class NativeInputMapper<Owner> {
  readonly #resources: InputResources<Owner>;
  readonly #loadFile: (path: string) => Promise<Uint8Array>;

  constructor(options: { resources: InputResources<Owner>; loadFile?: (path: string) => Promise<Uint8Array> }) {
    this.#resources = options.resources;
    this.#loadFile = options.loadFile ?? ((path) => readFile(path));
  }

  async map(request: NativeInputRequest<Owner>): Promise<ResultEnvelope<NativeInput>> {
    const resolved = await this.#resolve(request);
    if (!resolved.ok) return resolved;
    const { vendorType, session, operationId, claudeSkill, codexSkill } = request;
    const input = { session, operationId };
    if (vendorType === 'codex') {
      const parts = codexSkill ? calling(`$${codexSkill.name}`, codexSkill, resolved.data) : resolved.data;
      if (!parts) return mismatch();
      const content = parts.map(toCodexItem);
      if (codexSkill) content.push({ type: 'skill', name: codexSkill.name, path: codexSkill.path });
      return succeeded({ vendorType, ...input, content });
    }
    const parts = claudeSkill ? calling(`/${claudeSkill.name}`, claudeSkill, resolved.data) : resolved.data;
    if (!parts) return mismatch();
    try {
      return succeeded({
        vendorType,
        ...input,
        content: await Promise.all(forClaude(parts).map((part) => this.#toClaudeBlock(part))),
      });
    } catch {
      return errorResult('local_resource_missing');
    }
  }

  async #resolve({
    owner,
    parts,
    draftId,
    session,
  }: NativeInputRequest<Owner>): Promise<ResultEnvelope<ResolvedPart[]>> {
    const resourceIds = parts.flatMap((part) => (part.type === 'resource' ? [part.resource.resourceId] : []));
    const resources = await this.#resources.resolveForInput({ owner, resourceIds, draftId, session });
    if (!resources.ok) return resources;
    const fits =
      resources.data.length === resourceIds.length &&
      resources.data.every(({ resourceId }, index) => resourceId === resourceIds[index]);
    if (!fits) return mismatch();
    const remaining = resources.data.values();
    const resolved = parts.map((part) => (part.type === 'text' ? part.text : remaining.next().value!));
    return succeeded(resolved.filter((part) => part !== ''));
  }

  async #toClaudeBlock(part: ResolvedPart): Promise<ClaudeInputBlock> {
    if (typeof part === 'string') return { type: 'text', text: part };
    if (part.kind === 'file') return { type: 'text', text: formatAttachmentReference(part.canonicalPath) };
    const data = Buffer.from(await this.#loadFile(part.canonicalPath)).toString('base64');
    return { type: 'image', source: { type: 'base64', media_type: part.mimeType, data } };
  }
}

/** Claude Code says of a PDF that it was read, and leaves out what is in it. Named above, the agent reads it itself. */
const isOpenedByClaude = (part: ResolvedPart): part is ResolvedInputResource =>
  typeof part !== 'string' && part.kind === 'file' && part.mimeType !== 'application/pdf';

/** Claude Code looks for a command, and for files to open, only in what stands last, and there only in a text. */
function forClaude(parts: ResolvedPart[]): ResolvedPart[] {
  const texts = parts.filter((part) => typeof part === 'string');
  const references = parts
    .filter(isOpenedByClaude)
    .map(({ canonicalPath }) => formatAttachmentReference(canonicalPath));
  const others = parts.filter((part) => typeof part !== 'string' && !isOpenedByClaude(part));
  if (callsCommand(texts[0] ?? '')) return [...others, [...texts, ...references].join('\n')];
  return references.length > 0 ? [...texts, ...others, references.join('\n')] : [...others, ...texts];
}

function toCodexItem(part: ResolvedPart): CodexInputItem {
  if (typeof part === 'string') return { type: 'text', text: part, text_elements: [] };
  if (part.kind === 'image') return { type: 'localImage', path: part.canonicalPath };
  return { type: 'text', text: formatAttachmentPathMarker(part.canonicalPath), text_elements: [] };
}

/** The first text of the message is the command that the user typed: the agent gets it under its native name. */
function calling(
  command: string,
  { argumentsText }: { argumentsText?: string },
  parts: ResolvedPart[],
): ResolvedPart[] | undefined {
  const typed = parts.findIndex((part) => typeof part === 'string');
  return typed < 0 ? undefined : parts.with(typed, argumentsText ? `${command} ${argumentsText}` : command);
}

const mismatch = () => errorResult('native_input_resolution_mismatch');
