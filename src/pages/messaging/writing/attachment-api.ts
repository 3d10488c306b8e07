/*
 * Sends a file with its name and an optional purpose to the service, in two ways that share one
 * form. `upload` leaves the request to `apiClient`. `uploadWithProgress` builds its own, so it has
 * to add the address, the language and the access token itself and to turn the events of the
 * request into one promise.
 */
import { useAuthStore } from '#pages/auth/auth-store.ts';
import { apiClient } from '#pages/client/api-client.ts';
import { apiBaseUrl } from '#pages/kit/service-origin.ts';
import { translate, useLocale } from '#pages/messages/locale.ts';

export interface UploadedAttachment {
  readonly id: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
}

export const attachmentApi = {
  upload: (file: File, purpose?: string) => apiClient.post<UploadedAttachment>('/attachment', formOf(file, purpose)),
  uploadWithProgress,
};

/** Only this kind of request tells how far it is. `onProgress` gets whole percents. */
async function uploadWithProgress(
  file: File,
  onProgress?: (percent: number) => void,
  purpose?: string,
): Promise<UploadedAttachment> {
  // Without a valid token the request still leaves, only without the header, and the service's
  // answer decides.
  const token = await useAuthStore().getValidAccessToken();
  const { promise, resolve, reject } = Promise.withResolvers<UploadedAttachment>();
  const request = new XMLHttpRequest();
  request.open('POST', `${apiBaseUrl}/attachment`);
  request.setRequestHeader('Accept-Language', useLocale().locale.value);
  if (token.success) request.setRequestHeader('Authorization', `Bearer ${token.token}`);
  request.upload.addEventListener('progress', ({ lengthComputable, loaded, total }) => {
    // 512 of 2048 bytes give 25. A total of 0 would divide by zero. 100 means that the body has
    // left, not that the service has accepted it.
    if (lengthComputable && total > 0) onProgress?.(Math.round((loaded * 100) / total));
  });
  request.addEventListener('error', () => reject(new Error(translate('attachment.networkError'))));
  request.addEventListener('load', () => {
    const { status, responseText } = request;
    // `load` comes with any HTTP status, a 500 included. `error` only tells that there was no
    // answer.
    if (status < 200 || status > 299) return reject(new Error(`${translate('attachment.uploadFailed')} (${status})`));
    try {
      resolve(JSON.parse(responseText) as UploadedAttachment);
    } catch {
      reject(new Error('Invalid attachment response'));
    }
  });
  // No content type is set, because the browser has to write it with the boundary of this form.
  request.send(formOf(file, purpose));
  return promise;
}

function formOf(file: File, purpose?: string): FormData {
  const form = new FormData();
  form.append('file', file);
  form.append('filename', file.name);
  if (purpose) form.append('purpose', purpose);
  return form;
}
