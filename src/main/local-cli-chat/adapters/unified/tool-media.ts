/** Pictures and files that the result of a tool brings along. */
import type { ResourceDescriptor } from '#shared-types/local-cli-chat/messages.ts';
import type { ContentItemOf } from '#shared-types/local-cli-chat/turns.ts';
import { isText } from '../../../kit/json.ts';
import { commonFields, type ItemConversionContext } from './content-items.ts';
import { extractInlineMedia } from './inline-media.ts';
import { resourceAt } from './local-resources.ts';
import { findRegisteredProductPath, isProductRegistrationTool } from './product-registration.ts';

type ToolCall = ContentItemOf<'tool_call'>;
type GeneratedMedia = ContentItemOf<'generated_media'>;

/**
 * Gathers pictures from two sources, inline data and paths named in text, in a map by resource id.
 * One that turns up twice is listed once, in its first place and with its later descriptor.
 * Without any resource there is no item at all.
 */
export function projectGeneratedMedia(
  result: unknown,
  itemId: string,
  context: ItemConversionContext,
): GeneratedMedia | undefined {
  const { turnId, resolveInlineMedia, resolveResource } = context;
  const resources = new Map<string, ResourceDescriptor>();
  const images = resolveInlineMedia ? extractInlineMedia(result) : [];
  for (const [index, image] of images.entries()) {
    // Names count from 1 and identities from 0: the second picture is `generated-image-2` with an
    // identity ending in `:1`. Pictures that do not resolve still use up their number, so the
    // others keep theirs.
    const name = `generated-image-${index + 1}`;
    const resource = resolveInlineMedia?.({ ...image, name, identity: `${turnId}:${itemId}:${index}` });
    if (resource) resources.set(resource.resourceId, resource);
  }
  for (const path of savedImagePaths(result)) {
    const resource = resourceAt(path, 'image', resolveResource);
    resources.set(resource.resourceId, resource);
  }
  if (resources.size === 0) return undefined;
  // The suffix keeps this id apart from the plain `itemId`, as both items may stand in one turn.
  const common = commonFields(`${itemId}:generated-media`, context);
  return { ...common, actor: 'tool', type: 'generated_media', resources: [...resources.values()] };
}

const SAVED_IMAGE =
  /generated image (?:has been saved to|is available at) this internal source file path:\s*([^\r\n]+)/i;

/** Some tools only say in a sentence where they have left their picture. */
function* savedImagePaths(value: unknown): Generator<string> {
  if (isText(value)) {
    const path = SAVED_IMAGE.exec(value)?.[1]?.trim();
    if (path) yield path;
  } else if (typeof value === 'object' && value !== null) {
    // `Object.values` covers arrays as well as objects, so the sentence is found at any depth. The
    // result must not contain itself, or the recursion would not end.
    for (const member of Object.values(value)) yield* savedImagePaths(member);
  }
}

/** The call with what its result brought along. Pictures that it was made to draw stand beside it instead. */
export function projectToolResultMedia(
  toolCall: ToolCall,
  result: unknown,
  context: ItemConversionContext,
): (ToolCall | GeneratedMedia)[] {
  if (isProductRegistrationTool(toolCall.toolName) && context.status === 'completed') {
    // A registered product wins over pictures: the result is not searched for media once its file
    // resolves. Without a path or a resource the call is treated like any other.
    const path = findRegisteredProductPath(result);
    const resource = path && context.resolveResource?.(path, 'file');
    if (resource) return [{ ...toolCall, resources: [resource] }];
  }
  const media = projectGeneratedMedia(result, toolCall.callId, context);
  if (!media) return [toolCall];
  const name = toolCall.toolName.trim();
  // The name must end in the word and have a separator or nothing before it: `art__generate_image`
  // and `generateImage` match, `regenerateImage` does not.
  if (/(?:^|[/_:.-])generate[-_]?image$/i.test(name)) return [toolCall, media];
  const showsImage =
    toolCall.category === 'file_read' ||
    toolCall.category === 'image_view' ||
    /(?:^|[/_:.-])(?:read|view[-_]?image|image[-_]?view)$/i.test(name);
  // When `showsImage` is false the spread adds nothing and the call keeps its category.
  return [{ ...toolCall, resources: media.resources, ...(showsImage && { category: 'image_view' }) }];
}
