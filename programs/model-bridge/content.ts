import { createHash } from 'node:crypto';
import type { Block, MessagesRequest, Source, Tool } from './messages.ts';
import { BridgeFailure } from './failures.ts';

/** A piece of content as every provider knows it; pictures and files as addresses, mostly with the data inside. */
export type Part = { type: 'text'; text: string } | { type: 'image' | 'file'; url: string; name: string };

export function partsOf(content: string | Block[] | undefined): Part[] {
  if (!content) return [];
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content.flatMap(partsOfBlock);
}

export const textOf = (content: string | Block[] | undefined): string => joinText(partsOf(content));

export const joinText = (parts: readonly Part[]): string =>
  parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n\n');

function partsOfBlock(block: Block): Part[] {
  switch (block.type) {
    case 'text':
      return block.text ? [{ type: 'text', text: block.text }] : [];
    case 'image':
      return partsOfSource(block.source, 'image', 'image');
    case 'document':
      return partsOfSource(block.source, 'file', block.title || 'document.pdf');
    case 'search_result':
      return [{ type: 'text', text: `${block.title}\n${block.source}\n${textOf(block.content)}` }];
    case 'tool_reference':
      return [{ type: 'text', text: `The tool ${block.tool_name} can be called now.` }];
    case 'tool_removal':
      return [{ type: 'text', text: `The tool ${block.tool.name} can no longer be called.` }];
    default:
      return []; // Reasoning and tool calls are items of their own; added tools are among the tools of the request.
  }
}

function partsOfSource(source: Source, type: 'image' | 'file', name: string): Part[] {
  switch (source.type) {
    case 'base64':
      return [{ type, name, url: `data:${source.media_type};base64,${source.data}` }];
    case 'url':
      return [{ type, name, url: source.url }];
    case 'text':
      return [{ type: 'text', text: source.data }];
    case 'content':
      return partsOf(source.content);
    case 'file':
      throw new BridgeFailure('bridge_conversion_failed', 'The provider cannot read files stored elsewhere.');
  }
}

/** The instructions, without the line that is meant for the accounts of another service and changes with each session. */
export function instructionsOf({ system }: MessagesRequest): string {
  if (typeof system !== 'object') return system ?? '';
  return textOf(
    system.filter((block) => block.type !== 'text' || !block.text.startsWith('x-anthropic-billing-header:')),
  );
}

export type FunctionTool = Tool & { input_schema: Record<string, unknown> };

/**
 * The tools that a provider can be offered. A request that is about another one, such as a search of the web, fails:
 * the model would invent the result.
 */
export function functionToolsOf({ tools = [], tool_choice: choice }: MessagesRequest): FunctionTool[] {
  const functions = tools.filter((tool): tool is FunctionTool => tool.input_schema !== undefined);
  const wanted = choice?.type === 'tool' ? functions.filter(({ name }) => name === choice.name) : functions;
  if (tools.length > 0 && wanted.length === 0) {
    const names = tools.map(({ name }) => name).join(', ');
    throw new BridgeFailure('bridge_conversion_failed', `The provider does not offer ${choice?.name ?? names}.`);
  }
  return functions;
}

const TOOL_NAME_MAXIMUM = 64;

/** Providers take shorter tool names than Claude Code has. */
export function shortToolName(name: string): string {
  if (name.length <= TOOL_NAME_MAXIMUM) return name;
  const hash = createHash('sha256').update(name).digest('hex').slice(0, 8);
  return `${name.slice(0, TOOL_NAME_MAXIMUM - 9)}_${hash}`;
}

/** Gives a called tool the name back that Claude Code knows it by. */
export function toolNameReader({ tools = [] }: MessagesRequest): (name: string) => string {
  const long = new Map(tools.map(({ name }) => [shortToolName(name), name]));
  return (name) => long.get(name) ?? name;
}

/** Side questions (titles, searches) come without thinking and should be answered quickly. */
export function effortOf({ thinking, output_config }: MessagesRequest): string | undefined {
  if (!output_config?.effort) return undefined;
  if (!thinking || thinking.type === 'disabled') return 'low';
  return output_config.effort === 'max' ? 'xhigh' : output_config.effort;
}

const BYTES_PER_TOKEN = 4;
const TOKENS_PER_PICTURE = 1600;

/** No provider counts ahead, so this is an estimate; the answer brings the real numbers. */
export function estimateTokens({ system, messages, tools }: MessagesRequest): number {
  let pictures = 0;
  const text = JSON.stringify({ system, messages, tools }, (_key, value: unknown) => {
    if (!isPictureSource(value)) return value;
    pictures += 1;
    return undefined;
  });
  return Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN) + pictures * TOKENS_PER_PICTURE;
}

const isPictureSource = (value: unknown): boolean =>
  typeof value === 'object' && value !== null && 'type' in value && value.type === 'base64';
