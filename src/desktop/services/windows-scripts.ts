/** A dialog of a process without windows opens behind all others, unless it belongs to a window that is above them. */
const IN_FRONT = '(New-Object Windows.Forms.Form -Property @{ TopMost = $true })';

/** With notices switched off the system never tells that one has closed, and its process and icon would stay. */
const LONGEST_NOTICE_MS = 10 * 60_000;

/** What PowerShell does for the program. Each script finds its values in `$given` and prints its answer. */
export const windowsScripts = {
  // Start-Process would read brackets in a name as a pattern.
  open: '[void][Diagnostics.Process]::Start($given.target)',
  reveal: `Start-Process explorer.exe -ArgumentList ('/select,"' + $given.path + '"')`,
  icon: `Add-Type -AssemblyName System.Drawing
$picture = New-Object IO.MemoryStream
[Drawing.Icon]::ExtractAssociatedIcon($given.path).ToBitmap().Save($picture, [Drawing.Imaging.ImageFormat]::Png)
[Convert]::ToBase64String($picture.ToArray())`,
  documents: "[Environment]::GetFolderPath('MyDocuments')",
  // Minimised: the runtime has a console window.
  shortcut: `$link = (New-Object -ComObject WScript.Shell).CreateShortcut($given.path)
$link.TargetPath = $given.program; $link.Arguments = $given.arguments; $link.WindowStyle = 7; $link.Save()`,
  protect: protection('Protect'),
  unprotect: protection('Unprotect'),
  notice: `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$icon = New-Object Windows.Forms.NotifyIcon
$icon.Icon = [Drawing.SystemIcons]::Information
$icon.Visible = $true
$icon.add_BalloonTipClicked({ [Console]::Out.Write('click'); [Windows.Forms.Application]::Exit() })
$icon.add_BalloonTipClosed({ [Windows.Forms.Application]::Exit() })
$end = New-Object Windows.Forms.Timer -Property @{ Interval = ${LONGEST_NOTICE_MS} }
$end.add_Tick({ [Windows.Forms.Application]::Exit() })
$end.Start()
$icon.ShowBalloonTip(10000, $given.title, $given.body, 'Info')
[Windows.Forms.Application]::Run()
$icon.Dispose()`,
  error: `Add-Type -AssemblyName System.Windows.Forms
[void][Windows.Forms.MessageBox]::Show(${IN_FRONT}, $given.message, $given.title, 'OK', 'Error')`,
  folder: `Add-Type -AssemblyName System.Windows.Forms
$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $given.title }
if ($dialog.ShowDialog(${IN_FRONT}) -eq 'OK') { $dialog.SelectedPath }`,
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
    var icon = string.IsNullOrEmpty(picture) ? IntPtr.Zero
      : new Bitmap(new MemoryStream(Convert.FromBase64String(picture))).GetHicon();
    var taskbar = (ITaskbarList3)new TaskbarList();
    taskbar.HrInit();
    taskbar.SetOverlayIcon(window, icon, description);
  }
}
'@
[Overlay]::Set((Get-Process -Id $given.processId).MainWindowHandle, $given.picture, $given.description)`,
};

function fileDialog(kind: 'Open' | 'Save', property: string): string {
  return `Add-Type -AssemblyName System.Windows.Forms
$dialog = New-Object Windows.Forms.${kind}FileDialog -Property @{ Title = $given.title; Filter = $given.filter; ${property} }
if ($dialog.ShowDialog(${IN_FRONT}) -eq 'OK') { $dialog.FileNames }`;
}

function protection(method: 'Protect' | 'Unprotect'): string {
  return `Add-Type -AssemblyName System.Security
$data = [Convert]::FromBase64String($given.data)
[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${method}($data, $null, 'CurrentUser'))`;
}
