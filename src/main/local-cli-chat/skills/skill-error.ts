/*
 * Gives failures in skill work one error type whose code says what went wrong. The constructor
 * derives the category and whether a retry is worthwhile from that code alone, so callers choose
 * nothing else. Errors of other kinds go through toSkillError, which keeps them as the cause.
 */
import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { SkillErrorCode } from '#shared-types/skills.ts';
import { TreeError } from '../../kit/folder-tree.ts';
import { ArchiveError } from '../../kit/unpack-archive.ts';

const WORTH_A_RETRY: readonly SkillErrorCode[] = [
  'skill_operation_in_progress',
  'skill_recovery_failed',
  'recommended_skill_download_failed',
];

export class SkillOperationError extends LocalCliOperationError {
  readonly code: SkillErrorCode;

  constructor(code: SkillErrorCode, options?: ErrorOptions) {
    const category = code === 'authentication_required' ? 'authentication' : 'protocol';
    super(category, code, { retryable: WORTH_A_RETRY.includes(code) });
    this.code = code;
    this.cause = options?.cause;
  }
}

/** What has no reason of its own gets that of the work in which it failed. */
export function toSkillError(cause: unknown, code: SkillErrorCode): SkillOperationError {
  // Returned unchanged, so the code given closest to the failure survives any handler further out.
  if (cause instanceof SkillOperationError) return cause;
  if (cause instanceof ArchiveError) return new SkillOperationError('skill_archive_unsupported', { cause });
  // Only errors of the file tree get past this line, and their own code then decides.
  if (!(cause instanceof TreeError)) return new SkillOperationError(code, { cause });
  const isTooLarge = cause.code === 'too_large';
  return new SkillOperationError(isTooLarge ? 'skill_resource_limit_exceeded' : 'skill_source_unavailable', { cause });
}
