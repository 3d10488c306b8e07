export { apiClient, apiRequest, type ApiRequestOptions } from './api-client.ts';
