import type { AttachmentDto } from './records.ts';

/** An attachment as the views show it. Its address is asked for when it is needed. */
export interface AttachmentInfo {
  readonly id: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly size: number;
  readonly url: string;
}

/** An uploaded file as the service keeps it. */
export interface StoredAttachment {
  readonly id: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly creationTime?: string;
}

/** Some messages name their attachments by the id alone. */
export const isAttachmentDto = (value: unknown): value is AttachmentDto =>
  typeof value === 'object' && value !== null && 'fileName' in value;

export const toAttachmentInfo = ({
  attachmentId,
  fileName,
  contentType,
  sizeBytes,
}: AttachmentDto): AttachmentInfo => ({
  id: attachmentId,
  filename: fileName || 'Attachment',
  mimeType: contentType || 'application/octet-stream',
  size: sizeBytes,
  url: '',
});

export const toAttachmentDto = ({
  id,
  filename,
  mimeType,
  sizeBytes,
  creationTime = '',
}: StoredAttachment): AttachmentDto => ({
  attachmentId: id,
  fileName: filename,
  contentType: mimeType,
  sizeBytes,
  storagePath: '',
  uploadedAt: creationTime,
});
