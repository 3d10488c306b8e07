import type { SessionRef } from '#shared-types/local-cli-chat/session.ts';

type Values = Record<string, unknown>;

/** Answers the handle that takes the place of the one in `found`, or nothing when that may stay. */
type ReplaceResource = (found: Values, session: SessionRef) => object | undefined;

/**
 * The value with other handles in it, each judged by the session that the record around it names. What needs no change
 * is not copied: nearly all events pass as they are.
 */
export function projectResources(value: unknown, replace: ReplaceResource, session?: SessionRef): unknown {
  if (!isPlain(value)) return value;
  const own = claudeSession(value.session) ?? session;
  const replacement = own && typeof value.resourceId === 'string' ? replace(value, own) : undefined;
  if (replacement) return replacement;
  let copy: Values | undefined;
  for (const [key, member] of Object.entries(value)) {
    const projected = projectResources(member, replace, own);
    if (projected === member) continue;
    copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Values;
    copy[key] = projected;
  }
  return copy ?? value;
}

/** A list or a record of values, and no object with a life of its own. */
function isPlain(value: unknown): value is Values {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null || Array.isArray(value);
}

/** Paired browsers see sessions of Claude Code only. */
function claudeSession(value: unknown): SessionRef | undefined {
  if (!isPlain(value)) return undefined;
  const { vendorType, nativeSessionId } = value;
  const isClaude = vendorType === 'claude_code' && typeof nativeSessionId === 'string';
  return isClaude ? { vendorType, nativeSessionId } : undefined;
}
