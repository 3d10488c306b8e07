import { seedDefaultLocale } from './messages/locale.ts';
import { setPlatformAdapter } from './platform/platform-adapter.ts';

seedDefaultLocale();

// The application looks for the desktop as soon as it is loaded.
const { desktopAdapter } = await import('./platform/desktop-adapter.ts');
setPlatformAdapter(desktopAdapter);
await import('./application.ts');
