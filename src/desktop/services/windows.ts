import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { type KeyKeeper, KeptKeySecrets, newKey } from './kept-key-secrets.ts';
import { FileLoginItem } from './login-item.ts';
import { ShownNotice } from './notice.ts';
import type { DesktopServicesOptions, SystemServices } from './options.ts';
import type { FileFilter } from './ports.ts';
import { type Environment, outputOf } from './programs.ts';
import { WatchedPower, watchTicks } from './sleep-watch.ts';

/** Each script finds its values in `$given` and prints its answer. */
const SCRIPTS = {
  open: 'Start-Process -FilePath $given.target',
  reveal: `Start-Process explorer.exe -ArgumentList ('/select,"' + $given.path + '"')`,
  shortcut: `$link = (New-Object -ComObject WScript.Shell).CreateShortcut($given.path)
$link.TargetPath = $given.program; $link.Arguments = $given.arguments; $link.Save()`,
  protect: protection('Protect'),
  unprotect: protection('Unprotect'),
  notice: `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$icon = New-Object Windows.Forms.NotifyIcon
$icon.Icon = [Drawing.SystemIcons]::Information
$icon.Visible = $true
$icon.add_BalloonTipClicked({ [Console]::Out.Write('click'); [Windows.Forms.Application]::Exit() })
$icon.add_BalloonTipClosed({ [Windows.Forms.Application]::Exit() })
$icon.ShowBalloonTip(10000, $given.title, $given.body, 'Info')
[Windows.Forms.Application]::Run()
$icon.Dispose()`,
  error: `Add-Type -AssemblyName System.Windows.Forms
[void][Windows.Forms.MessageBox]::Show($given.message, $given.title, 'OK', 'Error')`,
  folder: `Add-Type -AssemblyName System.Windows.Forms
$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $given.title }
if ($dialog.ShowDialog() -eq 'OK') { $dialog.SelectedPath }`,
  file: fileDialog('Open', 'Multiselect = $given.multiple'),
  save: fileDialog('Save', 'FileName = $given.defaultName'),
  overlay: `Add-Type -ReferencedAssemblies System.Drawing -TypeDefinition @'
using System; using System.Drawing; using System.IO; using System.Runtime.InteropServices;
[ComImport, Guid("ea1afb91-9e28-4b86-90e9-9e9f8a5eefaf"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
interface ITaskbarList3 {
  void HrInit(); void AddTab(); void DeleteTab(); void ActivateTab(); void SetActiveAlt(); void MarkFullscreenWindow();
  void SetProgressValue(); void SetProgressState(); void RegisterTab(); void UnregisterTab(); void SetTabOrder();
  void SetTabActive(); void ThumbBarAddButtons(); void ThumbBarUpdateButtons(); void ThumbBarSetImageList();
  void SetOverlayIcon(IntPtr window, IntPtr icon, [MarshalAs(UnmanagedType.LPWStr)] string description);
}
[ComImport, Guid("56fdf344-fd6d-11d0-958a-006097c9a090")] class TaskbarList {}
public static class Overlay {
  public static void Set(IntPtr window, string picture, string description) {
    var icon = picture == null ? IntPtr.Zero
      : new Bitmap(new MemoryStream(Convert.FromBase64String(picture))).GetHicon();
    var taskbar = (ITaskbarList3)new TaskbarList();
    taskbar.HrInit();
    taskbar.SetOverlayIcon(window, icon, description);
  }
}
'@
[Overlay]::Set((Get-Process -Id $given.processId).MainWindowHandle, $given.picture, $given.description)`,
};

export async function windowsServices(options: DesktopServicesOptions): Promise<SystemServices> {
  const { appName, dataFolder, environment } = options;
  const run = runner(environment);
  const power = new WatchedPower(watchTicks());
  const loginItemFolder = options.loginItemFolder ?? startupFolder(environment);
  return {
    // The system's own programs offer no lasting icon beside the clock.
    tray: { create: () => ({ setMenu() {} }) },
    notices: {
      isSupported: () => true,
      create: (text) =>
        new ShownNotice(async (notice) => {
          const end = await run('notice', text);
          notice.emit(end === 'click' ? 'click' : 'close');
        }),
    },
    secrets: await KeptKeySecrets.open(protectedFile(join(dataFolder, 'encryption-key'), run)),
    dialogs: {
      open: async ({ select, filters, ...values }) =>
        lines(await run(select, { ...values, filter: filterText(filters) })),
      save: async ({ filters, ...values }) => lines(await run('save', { ...values, filter: filterText(filters) }))[0],
      showError: (message) => run('error', message),
    },
    opener: {
      openPath: (path) =>
        run('open', { target: path }).then(
          () => '',
          (error: Error) => error.message,
        ),
      revealPath: (path) => run('reveal', { path }),
      openExternal: (url) => run('open', { target: url }),
    },
    loginItem: new FileLoginItem(join(loginItemFolder, `${appName}.lnk`), (path) => {
      const [program, ...args] = options.startCommand;
      return run('shortcut', { path, program, arguments: args.map((argument) => `"${argument}"`).join(' ') });
    }),
    power,
    taskbarBadge: {
      async setOverlay(processId, picture, description) {
        const encoded = picture && Buffer.from(picture).toString('base64');
        await run('overlay', { processId, picture: encoded ?? null, description });
      },
    },
    async close() {
      power.close();
    },
  };
}

type Run = (script: keyof typeof SCRIPTS, values: object) => Promise<string>;

function runner(environment: Environment): Run {
  return (script, values) => {
    const read = '$given = [Console]::In.ReadToEnd() | ConvertFrom-Json';
    const command = `$ErrorActionPreference = 'Stop'\n[Console]::OutputEncoding = [Text.Encoding]::UTF8\n${read}\n${SCRIPTS[script]}`;
    const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand', encodedCommand(command)];
    return outputOf('powershell.exe', args, { environment, input: asciiJson(values) });
  };
}

const encodedCommand = (command: string): string => Buffer.from(command, 'utf16le').toString('base64');

/** The console's input encoding differs from computer to computer; ASCII reads alike on all. */
const asciiJson = (values: object): string =>
  JSON.stringify(values).replace(/[^ -~]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);

const lines = (output: string): string[] => output.split(/\r?\n/).filter((line) => line !== '');

function fileDialog(kind: 'Open' | 'Save', property: string): string {
  return `Add-Type -AssemblyName System.Windows.Forms
$dialog = New-Object Windows.Forms.${kind}FileDialog -Property @{ Title = $given.title; Filter = $given.filter; ${property} }
if ($dialog.ShowDialog() -eq 'OK') { $dialog.FileNames }`;
}

const filterText = (filters: readonly FileFilter[] = []): string =>
  filters
    .map(({ name, extensions }) => `${name}|${extensions.map((extension) => `*.${extension}`).join(';')}`)
    .join('|');

function protection(method: 'Protect' | 'Unprotect'): string {
  return `Add-Type -AssemblyName System.Security
$data = [Convert]::FromBase64String($given.data)
[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${method}($data, $null, 'CurrentUser'))`;
}

/** A file that only this user of this computer can read back. */
function protectedFile(path: string, run: Run): KeyKeeper {
  return {
    backend: 'dpapi',
    async loadKey() {
      const kept = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
        if (error.code !== 'ENOENT') throw error;
      });
      if (kept !== undefined) return Buffer.from(await run('unprotect', { data: kept }), 'base64');
      const key = newKey();
      await mkdir(dirname(path), { recursive: true });
      await writeFile(path, (await run('protect', { data: key.toString('base64') })).trim(), { flag: 'wx' });
      return key;
    },
  };
}

const startupFolder = ({ APPDATA }: Environment): string =>
  join(APPDATA ?? join(homedir(), 'AppData', 'Roaming'), 'Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup');
