import { readStored } from './kit/page-storage.ts';
import { useLocale } from './messages/locale.ts';
import { setPlatformAdapter } from './platform/platform-adapter.ts';

// A first start speaks Chinese.
if (readStored('varlune_locale') === null) useLocale().setLocale('zh-Hans');

// The application looks for the desktop as soon as it is loaded.
const { desktopAdapter } = await import('./platform/desktop-adapter.ts');
setPlatformAdapter(desktopAdapter);
await import('./application.ts');
