import { defineCodec, identifierValue, mended } from '#shared-types/codec.ts';
import { type UnifiedContentItem, unifiedContentItem } from '#shared-types/local-cli-chat/turns.ts';
import { sha256Base64Url } from '../../../kit/hash.ts';

const idCodec = defineCodec(identifierValue());
const itemCodec = defineCodec(unifiedContentItem);

/**
 * The item as the pages accept it. One that breaks a limit is cut, or says at least that something was there: otherwise
 * the whole session could not be shown any more. Members without a value are left out.
 */
export const publishableItem = (item: UnifiedContentItem): UnifiedContentItem =>
  mended(itemCodec, item) ?? {
    itemId: mended(idCodec, item.itemId) ?? `item-${sha256Base64Url(item.itemId)}`,
    turnId: item.turnId,
    status: item.status,
    type: 'unsupported',
    nativeType: item.type,
  };
