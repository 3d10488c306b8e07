import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import type { LocalPluginErrorCode, LocalPluginErrorInfo } from '#shared-types/local-plugins.ts';

export class LocalPluginError extends LocalCliOperationError {
  readonly code: LocalPluginErrorCode;

  constructor(code: LocalPluginErrorCode, options?: ErrorOptions) {
    const isSignedOut = code === 'local_plugin_auth_required';
    super(isSignedOut ? 'authentication' : 'protocol', code, { retryable: !isSignedOut });
    this.code = code;
    this.cause = options?.cause;
  }

  /** As a plugin's state tells it. */
  get info(): LocalPluginErrorInfo {
    const { code } = this;
    return { code, message: code, retryable: code !== 'local_plugin_auth_required' };
  }
}

/** What has no reason of its own gets that of the step in which it failed. */
export const toLocalPluginError = (cause: unknown, code: LocalPluginErrorCode): LocalPluginError =>
  cause instanceof LocalPluginError ? cause : new LocalPluginError(code, { cause });
