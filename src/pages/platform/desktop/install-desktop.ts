/*
 * Seeds the default locale, then makes desktopAdapter the adapter that pages get.
 */
import { seedDefaultLocale } from '#pages/messages/locale.ts';
import { setPlatformAdapter } from '../platform-adapter.ts';
import { desktopAdapter } from './desktop-adapter.ts';

seedDefaultLocale();
setPlatformAdapter(desktopAdapter);
