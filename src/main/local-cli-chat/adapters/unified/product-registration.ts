/** The tool by which an agent shows the user a file that lies outside the working directory. */
import { isObject, isText, jsonIn } from '../../../kit/json.ts';

export const productServerKey = 'varlune_products';

export const isProductRegistrationTool = (toolName: string): boolean =>
  toolName === `mcp__${productServerKey}__register_product` || toolName === `${productServerKey}/register_product`;

/** The file that the result of that tool names. */
export function findRegisteredProductPath(value: unknown): string | undefined {
  if (isText(value)) return markedPath(jsonIn(value));
  if (Array.isArray(value)) {
    for (const element of value) {
      const path = findRegisteredProductPath(element);
      if (path) return path;
    }
    return undefined;
  }
  if (!isObject(value)) return undefined;
  const { text, structuredContent, structured_content: structured } = value;
  return (
    markedPath(value) ??
    (isText(text) ? findRegisteredProductPath(text) : undefined) ??
    markedPath(structuredContent) ??
    markedPath(structured)
  );
}

function markedPath(value: unknown): string | undefined {
  const marker = isObject(value) ? value.varluneProduct : undefined;
  if (!isObject(marker) || marker.version !== 1) return undefined;
  return isText(marker.path) && marker.path.trim() ? marker.path : undefined;
}
