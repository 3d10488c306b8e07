export { apiClient, apiRequest, type ApiRequestOptions } from './api-client.ts';
export { apiBaseUrl, isServiceOnThisComputer, serverContentUrl, serverOrigin } from './service-origin.ts';
