export { apiClient, apiRequest, type ApiRequestOptions } from './api-client.ts';
export { apiBaseUrl, serverContentUrl, serverOrigin } from './service-origin.ts';
