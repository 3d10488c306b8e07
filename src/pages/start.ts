// The application looks for the desktop as soon as it is loaded.
import './platform/desktop/install-desktop.ts';
import './application.ts';
