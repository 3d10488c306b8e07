export { ApiError, wordsOf } from './api-error.ts';
export { useAuthStore, type TokenRefreshResult } from './auth-store.ts';
export { tokenDebugLog } from './token-debug.ts';
export { jwtSubject } from './tokens.ts';
export * from './trace-report-queue.ts';
