import { LocalCliOperationError } from '#shared-types/local-cli-chat/errors.ts';
import {
  type LocalPluginErrorCode,
  localPluginErrorCodes,
  type LocalPluginErrorInfo,
} from '#shared-types/local-plugins.ts';
import { errorMessage } from '../../kit/errors.ts';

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
export function toLocalPluginError(cause: unknown, code: LocalPluginErrorCode): LocalPluginError {
  if (cause instanceof LocalPluginError) return cause;
  const own = localPluginErrorCodes.find((one) => one === errorMessage(cause));
  return new LocalPluginError(own ?? code, { cause });
}
