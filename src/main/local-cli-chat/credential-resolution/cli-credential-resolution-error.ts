import type {
  ErrorCategory,
  ErrorStage,
  UnifiedError,
  UnifiedErrorContext,
} from '#shared-types/local-cli-chat/errors.ts';
import type { VendorType } from '#shared-types/local-cli-chat/session.ts';

interface Details {
  category?: ErrorCategory;
  stage?: ErrorStage;
  retryable?: boolean;
  context?: UnifiedErrorContext;
}

/** The one failure of credential resolution. Its message is for logs, the user is told by its code. */
export class CliCredentialResolutionError extends Error {
  override readonly name = 'CliCredentialResolutionError';
  readonly code: string;
  readonly category: ErrorCategory;
  readonly stage: ErrorStage;
  readonly retryable: boolean;
  readonly context: UnifiedErrorContext | undefined;

  constructor(
    message = 'CLI credential provider is unavailable',
    code = 'credential_resolution_failed',
    { category, stage = 'credential', retryable = false, context }: Details = {},
  ) {
    super(message);
    this.code = code;
    this.category = category ?? (code === 'authentication_required' ? 'authentication' : 'protocol');
    this.stage = stage;
    this.retryable = retryable;
    this.context = context;
  }

  toErrorInfo(vendorType?: VendorType): UnifiedError {
    const { category, code, retryable, stage, context } = this;
    return {
      category,
      code,
      message: code,
      retryable,
      stage,
      ...(vendorType && { vendorType }),
      ...(context && { context }),
    };
  }
}
