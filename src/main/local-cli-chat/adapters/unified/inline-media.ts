/** Images that travel as text inside the results of tools. */
import { isObject, isText, type JsonObject, objectIn, textIn, jsonIn } from '../../../kit/json.ts';

export interface InlineMedia {
  data: Uint8Array;
  mimeType: string;
}

const BASE64_URL = /^data:([^;,]*)(?:;[^;,]*)*;base64,([^]*)$/i;

/** The member that holds the picture itself, if this is a picture. */
export function inlineMediaDataField({ type, data, image_url: url }: JsonObject): 'data' | 'image_url' | undefined {
  if (type === 'image' && isText(data)) return 'data';
  return type === 'input_image' && isText(url) && BASE64_URL.test(url) ? 'image_url' : undefined;
}

export const isBase64ImageSource = (value: unknown): value is JsonObject & { data: string } =>
  isObject(value) && value.type === 'base64' && isText(value.data);

export const extractInlineMedia = (value: unknown): InlineMedia[] => [...imagesIn(value, true)];

/** Some servers wrap their whole result into one text: it is looked into once, but no deeper. */
function* imagesIn(value: unknown, opensTexts: boolean): Generator<InlineMedia> {
  if (Array.isArray(value)) {
    for (const element of value) yield* imagesIn(element, opensTexts);
    return;
  }
  if (!isObject(value)) return;
  const { type, text, source, image_url: url } = value;
  if (opensTexts && type === 'text' && isText(text)) yield* imagesIn(contentWithin(text), false);
  else if (type === 'image' && isText(value.data)) yield* decoded(value.data, value);
  else if (type === 'image' && isBase64ImageSource(source)) yield* decoded(source.data, source);
  else if (type === 'input_image' && isText(url)) {
    const [, mimeType, payload = ''] = BASE64_URL.exec(url) ?? [];
    yield* decoded(payload, { mimeType });
  } else for (const member of Object.values(value)) yield* imagesIn(member, opensTexts);
}

function* decoded(payload: string, { mimeType, media_type: mediaType }: JsonObject): Generator<InlineMedia> {
  const data = decodeStrictBase64(payload);
  const named = [mimeType, mediaType].map((name) => textIn(isText(name) && name.trim())).find(Boolean);
  if (data) yield { data, mimeType: named ?? 'application/octet-stream' };
}

function contentWithin(text: string): unknown {
  const trimmed = text.trim();
  const { content } = objectIn(trimmed.startsWith('{') && trimmed.endsWith('}') ? jsonIn(trimmed) : undefined);
  return Array.isArray(content) ? content : undefined;
}

/** Node decodes anything: what does not come out the same when written again was no base64. */
export function decodeStrictBase64(text: string): Uint8Array | undefined {
  const payload = withoutPadding(text.replace(/\s+/g, '').replaceAll('-', '+').replaceAll('_', '/'));
  const data = Buffer.from(payload, 'base64');
  return data.length > 0 && withoutPadding(data.toString('base64')) === payload ? data : undefined;
}

const withoutPadding = (text: string): string => text.replace(/={1,2}$/, '');
