import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { SystemServices } from '../options.ts';
import { DialogUnavailableError } from '../ports.ts';
import { Bus, variant, variantValue } from './bus.ts';
import { linuxServices } from './index.ts';

/**
 * Listens on a socket inside the given folder and lets any client own any name, so the tests can
 * pose as system programs.
 */
const BUS_CONFIG = (folder: string) => `<!DOCTYPE busconfig PUBLIC "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
  "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig><listen>unix:dir=${folder}</listen>
<policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`;

const canRun = (() => {
  try {
    // The output is a Buffer and so counts as true even if empty; a daemon that cannot be started
    // throws instead.
    return Boolean(execFileSync('dbus-daemon', ['--version']));
  } catch {
    return false;
  }
})();

describe.skipIf(!canRun)('the services of a Linux desktop', () => {
  let folder: string;
  let daemon: ChildProcess;
  let address: string;
  // Services and buses made by the current test, closed when it ends.
  const toClose: { close(): unknown }[] = [];

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'desktop-'));
    await mkdir(join(folder, 'bin'));
    await writeFile(join(folder, 'bus.conf'), BUS_CONFIG(folder));
    // Staying in the foreground keeps the daemon the direct child, so that kill reaches it. Its
    // address is printed to the piped output.
    const args = [`--config-file=${join(folder, 'bus.conf')}`, '--nofork', '--print-address'];
    daemon = spawn('dbus-daemon', args, { stdio: ['ignore', 'pipe', 'ignore'] });
    // Waiting for the address also means waiting until the daemon is ready.
    const [line] = (await once(daemon.stdout!, 'data')) as [Buffer];
    address = line.toString().trim();
  });

  afterEach(async () => {
    // Taking all items out of the list keeps a later test from closing them again.
    await Promise.all(toClose.splice(0).map((item) => item.close()));
  });

  afterAll(async () => {
    daemon.kill();
    await rm(folder, { recursive: true, force: true });
  });

  // Makes services with connections of their own, so a second call acts like a second start of the
  // program. Both bus addresses lead to the same daemon, and entries given by a test replace the
  // defaults.
  const services = async (environment: Record<string, string> = {}): Promise<SystemServices> => {
    const created = await linuxServices({
      appId: 'varlune',
      appName: 'Varlune',
      dataFolder: folder,
      loginItemFolder: join(folder, 'autostart'),
      startCommand: ['/opt/my "app"/start', '--at=100%'],
      environment: {
        PATH: join(folder, 'bin'),
        DBUS_SESSION_BUS_ADDRESS: address,
        DBUS_SYSTEM_BUS_ADDRESS: address,
        ...environment,
      },
    });
    toClose.push(created);
    return created;
  };

  /** Another program on the bus. */
  const neighbour = (): Bus => {
    const bus = new Bus(address);
    toClose.push(bus);
    return bus;
  };

  // The mode applies when the file is created; a later script under the same name keeps it.
  // Scripts stay in the folder for the tests that follow.
  const program = (name: string, script: string) =>
    writeFile(join(folder, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });

  test('the tray icon joins a panel that starts later, and its menu works', async () => {
    const { tray } = await services();
    const [quit, restart, doubleClick] = [vi.fn(), vi.fn(), vi.fn()];
    const icon = tray.create({
      iconPath: '/icons/app-logo.png',
      toolTip: 'Varlune',
      menu: [
        { label: 'Restart', enabled: false, click: restart },
        'separator',
        { label: 'Quit', enabled: true, click: quit },
      ],
      onDoubleClick: doubleClick,
    });

    // Appears after the icon was created, so the icon has to notice the new name and register by
    // itself.
    const panel = neighbour();
    const registered = Promise.withResolvers<string>();
    // The argument of the registration is the bus name under which the icon can be reached.
    await panel.serve('/StatusNotifierWatcher', 'org.kde.StatusNotifierWatcher', {
      methods: { RegisterStatusNotifierItem: { takes: 's', call: registered.resolve } },
    });
    await panel.ownName('org.kde.StatusNotifierWatcher');
    const destination = await registered.promise;

    const menu = { destination, path: '/MenuBar', interface: 'com.canonical.dbusmenu' };
    const labels = async () => {
      // Asks for the whole tree below the root entry 0; -1 sets no limit to the depth.
      const [, layout] = await panel.call(menu, 'GetLayout', 'iias', [0, -1, []]);
      const [, , entries] = layout as [number, object, unknown[]];
      return entries.map((entry) => {
        const [, properties] = variantValue(entry) as [number, Record<string, unknown>];
        // A separator has no label, so its type is shown instead.
        return variantValue(properties.label ?? properties.type);
      });
    };
    expect(await labels()).toEqual(['Restart', 'separator', 'Quit']);

    // Entries are numbered from 1 in menu order: 1 is the disabled Restart, 2 the separator, 3
    // Quit, and 9 does not exist. So four clicks may reach just one handler.
    for (const id of [1, 2, 3, 9]) await panel.call(menu, 'Event', 'isvu', [id, 'clicked', variant('i', 0), 0]);
    expect([restart, quit].map((click) => click.mock.calls.length)).toEqual([0, 1]);

    const item = { destination, path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' };
    await panel.call(item, 'Activate', 'ii', [0, 0]);
    expect(doubleClick).toHaveBeenCalledOnce();

    const updated = Promise.withResolvers<unknown>();
    // Subscribed before the menu changes, or the signal could pass unheard.
    await panel.subscribe(menu, 'LayoutUpdated', updated.resolve);
    icon.setMenu([{ label: 'Only', enabled: true, click: quit }]);
    await updated.promise;
    expect(await labels()).toEqual(['Only']);
  });

  test('a notice tells that it was shown, clicked and closed', async () => {
    const { notices } = await services();
    const unseen = notices.create({ title: 'Nobody', body: 'shows this' });
    // With no notification server on the bus, showing must end in this event.
    const failed = new Promise<void>((resolve) => unseen.on('failed', resolve));
    unseen.show();
    await failed;

    const server = neighbour();
    // Push answers the new length, which goes back as the id of the notice: the first one gets 1.
    const received: unknown[][] = [];
    const path = '/org/freedesktop/Notifications';
    const emit = await server.serve(path, 'org.freedesktop.Notifications', {
      methods: {
        GetCapabilities: { gives: 'as', call: () => ['body', 'body-markup'] },
        Notify: { takes: 'susssasa{sv}i', gives: 'u', call: (...args) => received.push(args) },
      },
      signals: { ActionInvoked: 'us', NotificationClosed: 'uu' },
    });
    await server.ownName('org.freedesktop.Notifications');

    const events: string[] = [];
    const notice = notices.create({ title: 'Done', body: 'a < b & c' });
    // Notes the event and settles the promise in one step, so the order of events can be compared
    // afterwards.
    const until = (event: 'shown' | 'close') =>
      new Promise<void>((resolve) => notice.on(event, () => (events.push(event), resolve())));
    notice.on('click', () => events.push('click'));
    // Both listeners are in place before the notice is shown.
    const [shown, closed] = [until('shown'), until('close')];
    notice.show();
    await shown;
    // No notice of ours has the id 7, so this click must be ignored.
    emit('ActionInvoked', 7, 'default');
    emit('ActionInvoked', 1, 'default');
    emit('NotificationClosed', 1, 2);
    await closed;
    expect(events).toEqual(['shown', 'click', 'close']);
    // Places 3 and 4 of the Notify arguments are title and body. The server announces body-markup,
    // so the body must arrive escaped.
    expect(received[0]?.slice(3, 5)).toEqual(['Done', 'a &lt; b &amp; c']);
  });

  test('texts are encrypted with one key that the key ring keeps', async () => {
    const { secrets: refused } = await services();
    // Without a key ring opening still succeeds, and the refusal shows in the answers and in
    // encrypt.
    expect([refused.isAvailable(), refused.backend()]).toEqual([false, 'basic_text']);
    await expect(refused.encrypt('text')).rejects.toThrow();

    const ring = await serveKeyRing(neighbour());
    const { secrets: first } = await services();
    expect([first.isAvailable(), first.backend()]).toEqual([true, 'secret_service']);
    const encrypted = await first.encrypt('geheim ✓');
    expect(Buffer.from(encrypted).includes('geheim')).toBe(false);

    // A second start must find the key that the first one stored, so the ring still holds one.
    const { secrets: second } = await services();
    expect(await second.decrypt(encrypted)).toBe('geheim ✓');
    expect(ring.keys).toHaveLength(1);
    // Flipping a bit in every byte spoils vector, tag and text alike, and the authentication of
    // GCM must refuse that.
    await expect(second.decrypt(encrypted.map((byte) => byte ^ 1))).rejects.toThrow();

    ring.staysLocked = true;
    const { secrets: locked } = await services();
    expect(locked.isAvailable()).toBe(false);
    // A refused unlock must not lead to a second key, which could not read the older texts.
    expect(ring.keys).toHaveLength(1);
  });

  test('a file is chosen through the portal, else through the programs for scripts', async () => {
    const { dialogs } = await services();
    const choose = () => dialogs.open({ title: 'Choose', select: 'file', multiple: true });
    // Neither a portal nor a program is there yet.
    await expect(choose()).rejects.toThrow(DialogUnavailableError);
    await expect(dialogs.showError({ title: 'Sorry', message: 'No' })).rejects.toThrow(DialogUnavailableError);

    // The doubled backslashes leave the line breaks to the printf of the shell.
    await program('zenity', 'printf "/a b\\n/c\\n"');
    expect(await choose()).toEqual(['/a b', '/c']);
    // Exit code 1 means that the user cancelled, which gives an empty list and no error.
    await program('zenity', 'exit 1');
    expect(await choose()).toEqual([]);

    // The zenity script that cancels is still there, so a path in the result shows that the portal
    // is asked first.
    await servePortal(neighbour(), [0, ['file:///from%20portal']]);
    expect(await choose()).toEqual(['/from portal']);
  });

  test('suspend and resume come from the login manager', async () => {
    const { power } = await services();
    const manager = neighbour();
    const emit = await manager.serve('/org/freedesktop/login1', 'org.freedesktop.login1.Manager', {
      signals: { PrepareForSleep: 'b' },
    });
    const heard: string[] = [];
    power.onSuspend(() => heard.push('suspend'));
    power.onResume(() => heard.push('resume'));
    // The services do not wait for their subscription, so the first signals may go unheard. Both
    // are sent again until the pair has arrived, and extra repeats are cut off by the slice.
    await vi.waitFor(() => {
      emit('PrepareForSleep', true);
      emit('PrepareForSleep', false);
      expect(heard.slice(0, 2)).toEqual(['suspend', 'resume']);
    });
  });

  test('paths are opened by the desktop, and its refusal is told', async () => {
    const { opener } = await services();
    // There is no xdg-open yet, and the refusal comes as a text instead of an exception.
    expect(await opener.openPath('/a')).not.toBe('');
    // Accepts exactly these two arguments and ends with 3 for others, which also shows that spaces
    // and "&" arrive unchanged.
    await program('xdg-open', `[ "$1" = "/a b" ] || [ "$1" = "https://a.example/?b&c" ] || exit 3`);
    expect(await opener.openPath('/a b')).toBe('');
    expect(await opener.openPath('/c')).toContain('3');
    await opener.openExternal('https://a.example/?b&c');
    await expect(opener.revealPath('/x/y')).rejects.toThrow();
    // The script knows "/a b" but not the file in it, so success means that the folder was opened.
    await opener.revealPath('/a b/file');
  });

  test('the folder for documents has the name that the desktop gave it', async () => {
    // The folder does not exist, so there are no names to read and the default applies.
    expect((await services({ XDG_CONFIG_HOME: join(folder, 'none') })).documentsFolder).toBe(
      join(homedir(), 'Documents'),
    );
    await writeFile(join(folder, 'user-dirs.dirs'), '# names\nXDG_DOCUMENTS_DIR="$HOME/文档"\n');
    expect((await services({ XDG_CONFIG_HOME: folder })).documentsFolder).toBe(join(homedir(), '文档'));
  });

  test('the login item is a file in the folder that was given', async () => {
    const { loginItem } = await services();
    expect(await loginItem.isOpenAtLogin()).toBe(false);
    await loginItem.setOpenAtLogin(true);
    expect(await loginItem.isOpenAtLogin()).toBe(true);
    const path = join(folder, 'autostart', 'varlune.desktop');
    const entry = await readFile(path, 'utf8');
    // In the raw text both backslashes are literal: one escapes the quote, the other escapes that
    // backslash.
    expect(entry).toContain(String.raw`Exec="/opt/my \\"app\\"/start" "--at=100%%"`);

    // The file is still there but its entry is switched off, so looking for the file alone would
    // give the wrong answer.
    await writeFile(path, `${entry}X-GNOME-Autostart-enabled=false\n`);
    expect(await loginItem.isOpenAtLogin()).toBe(false);
    // Has to undo the added line although the file already exists.
    await loginItem.setOpenAtLogin(true);
    expect(await loginItem.isOpenAtLogin()).toBe(true);
    await loginItem.setOpenAtLogin(false);
    expect(await loginItem.isOpenAtLogin()).toBe(false);
  });
});

/** A file portal that answers every request with the same choice. */
async function servePortal(bus: Bus, [code, uris]: [number, string[]]): Promise<void> {
  const daemon = { destination: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' };
  await bus.serve('/org/freedesktop/portal/desktop', 'org.freedesktop.portal.FileChooser', {
    methods: {
      OpenFile: {
        takes: 'ssa{sv}',
        gives: 'o',
        // Responds before its own reply goes out, so a caller that subscribed after the call would
        // miss the answer. The returned path is not the real one, so the caller must rely on its
        // token.
        async call(_parent: string, _title: string, options: Record<string, unknown>) {
          const token = variantValue(options.handle_token);
          const [names] = (await bus.call(daemon, 'ListNames')) as [string[]];
          // Requests are named after their caller, whom the library does not tell.
          for (const name of names.filter((each) => each.startsWith(':'))) {
            // Serves a request for every unique name on the bus; ":1.5" becomes "1_5". The real
            // caller listens to its own path, and the other signals reach nobody.
            const path = `/org/freedesktop/portal/desktop/request/${name.slice(1).replace('.', '_')}/${token}`;
            const emit = await bus.serve(path, 'org.freedesktop.portal.Request', { signals: { Response: 'ua{sv}' } });
            emit('Response', code, { uris: variant('as', uris) });
          }
          return '/request';
        },
      },
    },
  });
  await bus.ownName('org.freedesktop.portal.Desktop');
}

/** A key ring that is locked at first; the user unlocks it or refuses. */
async function serveKeyRing(bus: Bus) {
  // Handed to the test, which reads the keys and sets staysLocked while the ring is in service.
  const ring = { keys: [] as Buffer[], staysLocked: false };
  // A secret consists of its session path, two byte arrays for parameters and value, and its
  // content type.
  const secretType = '(oayays)';
  // Unlock opens nothing itself and names a prompt, so the client has to go through the prompt to
  // get in. Keys are found only under the application id used in these tests.
  await bus.serve('/org/freedesktop/secrets', 'org.freedesktop.Secret.Service', {
    methods: {
      OpenSession: { takes: 'sv', gives: 'vo', call: () => [variant('s', ''), '/session'] },
      ReadAlias: { takes: 's', gives: 'o', call: () => '/ring' },
      Unlock: { takes: 'ao', gives: 'aoo', call: () => [[], '/prompt'] },
      SearchItems: {
        takes: 'a{ss}',
        gives: 'aoao',
        call: (attributes: Record<string, string>) => [
          attributes.application === 'varlune' ? ring.keys.map((_, index) => `/item/${index}`) : [],
          [],
        ],
      },
    },
  });
  // The first value of Completed tells whether the prompt was dismissed, so staysLocked plays a
  // user who refuses. The handler can use complete because it runs after serve has answered.
  const complete = await bus.serve('/prompt', 'org.freedesktop.Secret.Prompt', {
    methods: { Prompt: { takes: 's', call: () => complete('Completed', ring.staysLocked, variant('s', '')) } },
    signals: { Completed: 'bv' },
  });
  await bus.serve('/ring', 'org.freedesktop.Secret.Collection', {
    methods: {
      CreateItem: {
        takes: `a{sv}${secretType}b`,
        gives: 'oo',
        // Push answers the new length, so less one it is the index: the first key becomes
        // "/item/0". The "/" says that no prompt is needed.
        call: (_properties: object, [, , key]: [string, Buffer, Buffer]) => [`/item/${ring.keys.push(key) - 1}`, '/'],
      },
    },
  });
  // One item is enough, as the tests expect a single key.
  await bus.serve('/item/0', 'org.freedesktop.Secret.Item', {
    methods: {
      GetSecret: {
        takes: 'o',
        gives: secretType,
        call: () => ['/session', Buffer.alloc(0), ring.keys[0], 'text/plain'],
      },
    },
  });
  await bus.ownName('org.freedesktop.secrets');
  return ring;
}
