/*
 * Opens pages of the product through the platform adapter; addresses the build leaves unset fall
 * back to the product site, and that one to the server origin.
 */
import { getPlatformAdapter } from '#pages/platform/index.ts';
import { serverOrigin } from './service-origin.ts';

/** Settings of the build. */
const productSite: string = import.meta.env?.VITE_PRODUCT_SITE ?? serverOrigin;
export const customerServiceAddress: string = import.meta.env?.VITE_CUSTOMER_SERVICE ?? productSite;
const promotionPage: string = import.meta.env?.VITE_PROMOTION_PAGE ?? productSite;

export const openPromotionPage = (): void => getPlatformAdapter().openExternal(promotionPage);
/**
 * `path` is appended as it stands, without a slash between.
 */
export const openProductSite = (path = ''): void => getPlatformAdapter().openExternal(`${productSite}${path}`);
