/*
 * Takes in uploaded files, keeps them in the uploads list of the account's workspace and hands
 * them out again. Both upload routes go through receiveUpload, which parses the form and appends
 * to that list; the batch and download routes read from it. The account routes answer with records
 * or links, while the bytes themselves come from attachmentFiles, which finds an upload through
 * the function it is given.
 */
import { createHash, randomUUID } from 'node:crypto';
import { bytesReply } from '../kit/reply.ts';
import type { Upload } from './records/conversations.ts';
import { hoursFromNow } from './records/ids.ts';
import { type AccountCall, type Routes, type ServiceCall, ServiceError } from './routes.ts';

const FOLDER = '/attachments';

/** Below the origin of the service; whoever knows the id may read the file. */
export const attachmentPath = (id: string | undefined): string | null => (id ? `${FOLDER}/${id}` : null);

export const attachmentRoutes: Routes<AccountCall> = {
  'POST /attachment': async (call, body: Buffer) => recordOf(await receiveUpload(call, body)),
  'POST /account-self-service/avatar': async (call, body: Buffer) => ({
    avatarUrl: attachmentPath((await receiveUpload(call, body)).attachmentId),
  }),
  'GET /attachment/batch': ({ account, query }) =>
    account.workspace.uploads.filter(({ attachmentId }) => query.getAll('ids').includes(attachmentId)).map(recordOf),
  'GET /attachment/{id}/download'({ account, parameters, origin }) {
    const upload = account.workspace.uploads.find(({ attachmentId }) => attachmentId === parameters.id);
    if (!upload) throw new ServiceError(404, 'App:Attachment:NotFound');
    const { attachmentId, fileName, contentType, sizeBytes, content } = upload;
    return {
      downloadUrl: origin + attachmentPath(attachmentId),
      fileName,
      contentType,
      sizeBytes,
      checksum: createHash('sha256').update(content).digest('hex'),
      expiresAt: hoursFromNow(1),
    };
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

async function receiveUpload({ account, headers }: AccountCall, body: Buffer): Promise<Upload> {
  const contentType = headers['content-type'] ?? '';
  // Wrapping the body in a Response lets the platform parse the form. The original content type
  // has to come along, because it carries the boundary between the parts.
  const form = await new Response(new Uint8Array(body), { headers: { 'content-type': contentType } }).formData();
  const file = form.get('file');
  // A missing field gives null and a plain text field gives a string, so both end here.
  if (!(file instanceof File)) throw new ServiceError(400, 'App:Attachment:FileMissing');
  // A text field "filename" wins over the name that the file part carries.
  const name = form.get('filename');
  const content = Buffer.from(await file.arrayBuffer());
  const upload = createUpload(typeof name === 'string' ? name : file.name, content, file.type);
  account.workspace.uploads.push(upload);
  return upload;
}

const createUpload = (fileName: string, content: Buffer, contentType: string): Upload => ({
  attachmentId: randomUUID(),
  fileName,
  contentType: contentType || 'application/octet-stream',
  sizeBytes: content.length,
  storagePath: '',
  uploadedAt: new Date().toISOString(),
  content,
});

/**
 * Leaves out the content and the storage path, so that lists stay small, and gives the fields the
 * names used in replies.
 */
const recordOf = ({ attachmentId, fileName, contentType, sizeBytes, uploadedAt }: Upload) => ({
  id: attachmentId,
  filename: fileName,
  mimeType: contentType,
  sizeBytes,
  creationTime: uploadedAt,
});
