// The application looks for the desktop as soon as it is loaded.
import './platform/install-desktop.ts';
import './application.ts';
