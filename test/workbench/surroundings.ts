import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import { delay } from '#app-shared/base/clock.ts';
import { Bus } from '#desktop/services/linux/bus.ts';
import { startVirtualDisplay } from '#desktop/virtual-display.ts';
import { type Models, startModels } from '#dev/models/index.ts';
import { type OnlineService, type OnlineServiceOptions, startOnlineService } from '#dev/online-service/index.ts';

/** A desktop of its own with a key ring, the online service, and models that play what they are told. */
export interface Surroundings {
  /** Holds everything that is written in this run. */
  folder: string;
  environment: NodeJS.ProcessEnv;
  service: OnlineService;
  models: Models;
  /** The newest code that was mailed to this address. */
  signInCode(email: string): string | undefined;
  /** The notices that the program has shown, as "title: body". */
  notices: string[];
  /** The pages that the program has opened in the user's browser. */
  openedPages(): string[];
  /** What the desktop's dialog answers when the program asks for a file or folder. */
  choosePath(path: string): void;
  stop(): Promise<void>;
}

const BUS_CONFIG = (folder: string) => `<!DOCTYPE busconfig PUBLIC "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
  "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig><listen>unix:dir=${folder}</listen>
<policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`;

/** The service has a certificate only when somebody needs it: remote access takes no line without. */
export async function startSurroundings({
  secure = false,
  accessTokenSeconds,
}: Pick<OnlineServiceOptions, 'secure' | 'accessTokenSeconds'> = {}): Promise<Surroundings> {
  const folder = mkdtempSync(join(tmpdir(), 'workbench-'));
  const inFolder = (name: string): string => {
    mkdirSync(join(folder, name), { recursive: true });
    return join(folder, name);
  };
  const programs = inFolder('bin');
  const choice = join(folder, 'choice');
  // Takes the place of the desktop's file dialog: it prints whatever path choosePath wrote last.
  // The path has to be set before the program opens the dialog, because the script answers at once
  // and does not wait for one.
  writeFileSync(join(programs, 'zenity'), `#!/bin/sh\ncat '${choice}'\n`, { mode: 0o755 });

  const opened = join(folder, 'opened');
  // openedPages reads this file without checking for it, so it must exist even when no page has
  // been opened yet.
  writeFileSync(opened, '');
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 });

  const notices: string[] = [];
  const codes = new Map<string, string>();
  // These three do not depend on each other and start side by side; what follows needs their
  // addresses.
  const [display, bus, models] = await Promise.all([startVirtualDisplay(), startBus(inFolder('bus')), startModels()]);
  const stopNotices = await serveNotices(bus.address, notices);
  const service = await startOnlineService({
    secure,
    accessTokenSeconds,
    modelsUrl: models.url,
    // A later code for the same address replaces the earlier one, so signInCode gives the newest.
    onSignInCode: ({ email, code }) => void codes.set(email, code),
  });
  if (secure) writeFileSync(join(inFolder('certs'), 'ca.crt'), service.certificateAuthority);
  return {
    folder,
    service,
    models,
    environment: {
      ...process.env,
      PATH: [programs, join(process.execPath, '..'), process.env.PATH].join(delimiter),
      ...(secure && { VARLUNE_AUTHORITY_FOLDER: folder }),
      LANG: 'en_US.UTF-8',
      DISPLAY: display.name,
      DBUS_SESSION_BUS_ADDRESS: bus.address,
      TMPDIR: inFolder('tmp'),
      npm_config_cache: process.env.npm_config_cache ?? join(homedir(), '.npm'),
    },
    notices,
    signInCode: (email) => codes.get(email),
    // The script appends one line per page, and the filter drops the empty piece after the last
    // line break.
    openedPages: () => readFileSync(opened, 'utf8').split('\n').filter(Boolean),
    choosePath: (path) => writeFileSync(choice, path),
    async stop() {
      // The notice server is a client of the bus, so it leaves before the bus is stopped.
      await stopNotices();
      await Promise.all([service.stop(), models.stop(), display.stop(), bus.stop()]);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** A message bus on which an unlocked key ring keeps secrets. */
async function startBus(folder: string): Promise<{ address: string; stop(): Promise<void> }> {
  writeFileSync(join(folder, 'bus.conf'), BUS_CONFIG(folder));
  const daemon = spawn('dbus-daemon', [`--config-file=${join(folder, 'bus.conf')}`, '--nofork', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // --print-address makes the daemon write its address as the first line, which also tells that it
  // is listening. --nofork keeps it a direct child, so that end can stop it.
  const [address] = (await once(createInterface(daemon.stdout), 'line')) as [string];
  const keyRing = spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    stdio: ['pipe', 'ignore', 'ignore'],
    env: { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder, DBUS_SESSION_BUS_ADDRESS: address },
  });
  // --unlock reads the password from standard input until it closes, so end is needed here and not
  // just write.
  keyRing.stdin.end('password');
  // The key ring takes its name on the bus some time after it was spawned. Without this wait the
  // program could ask for secrets before anybody answers.
  await nameOnBus(address, 'org.freedesktop.secrets');
  return {
    address,
    async stop() {
      // One after the other, the key ring first, because it is connected to the daemon.
      for (const program of [keyRing, daemon]) await end(program);
    },
  };
}

async function serveNotices(address: string, notices: string[]): Promise<() => Promise<void>> {
  const bus = new Bus(address);
  await bus.serve('/org/freedesktop/Notifications', 'org.freedesktop.Notifications', {
    methods: {
      GetCapabilities: { gives: 'as', call: () => ['body'] },
      Notify: {
        takes: 'susssasa{sv}i',
        gives: 'u',
        // push returns the new length of the array, and that number goes back as the notice's id:
        // the first notice gets 1, the second 2.
        call: (_app: string, _replaced: number, _icon: string, title: string, body: string) =>
          notices.push(`${title}: ${body}`),
      },
    },
  });
  await bus.ownName('org.freedesktop.Notifications');
  return () => bus.close();
}

async function nameOnBus(address: string, name: string): Promise<void> {
  const bus = new Bus(address);
  const daemon = {
    destination: 'org.freedesktop.DBus',
    path: '/org/freedesktop/DBus',
    interface: 'org.freedesktop.DBus',
  };
  // Asks the bus itself every 20 milliseconds and has no limit of its own, so a key ring that
  // never comes up is stopped only by the caller's timeout.
  while (!(await bus.call(daemon, 'NameHasOwner', 's', [name]))[0]) await delay(20);
  await bus.close();
}

async function end(program: ChildProcess): Promise<void> {
  // A program that has already ended will not emit exit again, and waiting for it would hang. One
  // ended by a signal has a null exitCode, hence the second check.
  if (program.exitCode !== null || program.signalCode !== null) return;
  program.kill();
  await once(program, 'exit');
}
