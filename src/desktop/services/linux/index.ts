/*
 * Puts together the services of a Linux desktop around two message buses. Tray, notices, secrets,
 * dialogs and opener share the session bus, while the system bus tells of suspend and resume.
 * Addresses and folders come from the environment that was passed in, with the usual defaults
 * where a variable is unset or empty. Creating the services waits for the secrets to open, and
 * close ends the power watch before both connections.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { KeptKeySecrets } from '../kept-key-secrets.ts';
import { FileLoginItem } from '../login-item.ts';
import type { DesktopServicesOptions, SystemServices } from '../options.ts';
import type { Environment } from '../programs.ts';
import { type SleepWatch, WatchedPower, watchTicks } from '../sleep-watch.ts';
import { Bus } from './bus.ts';
import { LinuxDialogs } from './dialogs.ts';
import { LinuxNotices } from './notices.ts';
import { LinuxOpener } from './opener.ts';
import { SecretServiceKeeper } from './secret-service.ts';
import { LinuxTray } from './tray.ts';

export async function linuxServices(options: DesktopServicesOptions): Promise<SystemServices> {
  const { appId, appName, environment } = options;
  // Without an address the services are still created; their calls on this bus then fail at once.
  const session = new Bus(sessionBusAddress(environment));
  const system = new Bus(environment.DBUS_SYSTEM_BUS_ADDRESS || 'unix:path=/run/dbus/system_bus_socket');
  const power = new WatchedPower(watchLogind(system));
  return {
    tray: new LinuxTray(session, appId),
    notices: new LinuxNotices(session, appId, appName),
    secrets: await KeptKeySecrets.open(new SecretServiceKeeper(session, appId, appName)),
    dialogs: new LinuxDialogs(session, environment),
    opener: new LinuxOpener(session, environment),
    loginItem: new FileLoginItem(join(autostartFolder(options), `${appId}.desktop`), desktopEntry(options)),
    power,
    documentsFolder: documentsFolder(environment),
    taskbarBadge: { setOverlay: () => Promise.reject(new Error('this desktop has no taskbar pictures')) },
    // Closing a bus that never connected does nothing, so this works whichever services were used.
    async close() {
      power.close();
      await Promise.all([session.close(), system.close()]);
    },
  };
}

function sessionBusAddress({ DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR }: Environment): string | undefined {
  if (DBUS_SESSION_BUS_ADDRESS) return DBUS_SESSION_BUS_ADDRESS;
  // Without a runtime folder the test is for "/nowhere/bus", which is not expected to exist, so
  // the answer is undefined.
  const socket = join(XDG_RUNTIME_DIR || '/nowhere', 'bus');
  return existsSync(socket) ? `unix:path=${socket}` : undefined;
}

const settingsFolder = ({ XDG_CONFIG_HOME }: Environment): string => XDG_CONFIG_HOME || join(homedir(), '.config');

/**
 * A folder given in the options wins over the desktop's own.
 */
const autostartFolder = ({ loginItemFolder, environment }: DesktopServicesOptions): string =>
  loginItemFolder ?? join(settingsFolder(environment), 'autostart');

/** Desktops name the user's folders in the user's language and keep the names in a file. */
function documentsFolder(environment: Environment): string {
  try {
    const names = readFileSync(join(settingsFolder(environment), 'user-dirs.dirs'), 'utf8');
    // The m flag lets ^ and $ match at single lines, so the entry may stand anywhere in the file.
    const name = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(names)?.[1];
    // "$HOME/Papers" gets the home folder in front, while "$HOMEWORK" stays as it is. The
    // replacement is a function because a "$" in the home path would otherwise be read as a
    // pattern.
    if (name) return name.replace(/^\$HOME(?=\/|$)/, () => homedir());
  } catch {
    // Small desktops have no such file.
  }
  return join(homedir(), 'Documents');
}

/**
 * Quotes each argument, even one without spaces. The quote in my "app" first becomes \" and then
 * \\", so the backslashes must be doubled after the quotes are escaped. A percent sign starts a
 * field code in Exec and is therefore doubled.
 */
const desktopEntry = ({ appName, startCommand }: DesktopServicesOptions): string =>
  `[Desktop Entry]\nType=Application\nName=${appName}\nExec=${startCommand.map(quoteArgument).join(' ')}\n`;

/** A desktop entry reads its texts twice: backslashes once as a text and once within the quotes. */
const quoteArgument = (argument: string): string =>
  `"${argument
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;

const watchLogind =
  (system: Bus): SleepWatch =>
  (report) => {
    const manager = { path: '/org/freedesktop/login1', interface: 'org.freedesktop.login1.Manager' };
    // Does nothing while the signals are in use, as these end with the bus connection. If the
    // subscription fails, it becomes the function that stops the ticks.
    let close = (): void => {};
    system
      .subscribe(manager, 'PrepareForSleep', ([begins]) => report(begins ? 'suspended' : 'resumed'))
      .catch(() => (close = watchTicks()(report)));
    // Looks up close when called, since the subscription fails, if at all, after this function has
    // returned.
    return () => close();
  };
