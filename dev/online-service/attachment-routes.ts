import { randomUUID } from 'node:crypto';
import { bytesReply } from '../kit/reply.ts';
import type { Attachment } from './records/conversations.ts';
import { type AccountCall, type Routes, type ServiceCall, ServiceError } from './routes.ts';

export interface Upload extends Attachment {
  content: Buffer;
}

const FOLDER = '/attachments';

/** Below the origin of the service; whoever knows the id may read the file. */
export const attachmentPath = (id: string | undefined): string | null => (id ? `${FOLDER}/${id}` : null);

export const attachmentRoutes: Routes<AccountCall> = {
  async 'POST /attachment'({ account, headers }, body: Buffer) {
    const contentType = headers['content-type'] ?? '';
    const form = await new Response(new Uint8Array(body), { headers: { 'content-type': contentType } }).formData();
    const file = form.get('file');
    if (!(file instanceof File)) throw new ServiceError(400, 'App:Attachment:FileMissing');
    const name = form.get('filename');
    const upload = createUpload(
      typeof name === 'string' ? name : file.name,
      Buffer.from(await file.arrayBuffer()),
      file.type,
    );
    account.workspace.uploads.push(upload);
    return recordOf(upload);
  },
  'GET /attachment/batch': ({ account, query }) =>
    account.workspace.uploads.filter(({ attachmentId }) => query.getAll('ids').includes(attachmentId)).map(recordOf),
  'GET /attachment/{id}/download'({ account, parameters, origin }) {
    const upload = account.workspace.uploads.find(({ attachmentId }) => attachmentId === parameters.id);
    if (!upload) throw new ServiceError(404, 'App:Attachment:NotFound');
    return { downloadUrl: origin + attachmentPath(upload.attachmentId), fileName: upload.fileName };
  },
};

/** Where the files themselves lie. */
export const attachmentFiles = (findUpload: (id?: string) => Upload | undefined): Routes<ServiceCall> => ({
  [`GET ${FOLDER}/{id}`]({ parameters }) {
    const upload = findUpload(parameters.id);
    if (!upload) throw new ServiceError(404, 'App:Attachment:NotFound');
    return bytesReply(upload.content, upload.contentType);
  },
});

export const createUpload = (fileName: string, content: Buffer, contentType: string): Upload => ({
  attachmentId: randomUUID(),
  fileName,
  contentType: contentType || 'application/octet-stream',
  sizeBytes: content.length,
  storagePath: '',
  uploadedAt: new Date().toISOString(),
  content,
});

const recordOf = ({ attachmentId, fileName, contentType, sizeBytes, uploadedAt }: Upload) => ({
  id: attachmentId,
  filename: fileName,
  mimeType: contentType,
  sizeBytes,
  creationTime: uploadedAt,
});
