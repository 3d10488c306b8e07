/*
 * Seeds the default locale and installs desktopAdapter when it is imported.
 */
import { seedDefaultLocale } from '../messages/locale.ts';
import { desktopAdapter } from './desktop-adapter.ts';
import { setPlatformAdapter } from './platform-adapter.ts';

seedDefaultLocale();
setPlatformAdapter(desktopAdapter);
