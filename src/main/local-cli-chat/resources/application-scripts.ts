/** Each finds its values in its arguments, never in its text. */
const macScript = (language: 'JavaScript' | 'AppleScript', text: string) => ['-l', language, '-e', text];

/** Prints the programs that open a file: their paths, their names, and which is the default one. */
export const macApplicationsScript = macScript(
  'JavaScript',
  `ObjC.import('AppKit');
function run([path]) {
  const file = $.NSURL.fileURLWithPath(path);
  const workspace = $.NSWorkspace.sharedWorkspace;
  const standard = workspace.URLForApplicationToOpenURL(file);
  const paths = ObjC.unwrap(workspace.URLsForApplicationsToOpenURL(file)).map((url) => ObjC.unwrap(url.path));
  const names = {};
  for (const path of paths) {
    const bundle = $.NSBundle.bundleWithPath(path);
    if (bundle.isNil()) continue;
    for (const key of ['CFBundleName', 'CFBundleDisplayName']) {
      const name = bundle.objectForInfoDictionaryKey(key);
      if (!name.isNil()) names[path] = ObjC.unwrap(name);
    }
  }
  return JSON.stringify({ defaultPath: standard.isNil() ? null : ObjC.unwrap(standard.path), paths, names });
}`,
);

/** Prints the icon of a program as the base64 text of a PNG picture. */
export const macApplicationIconScript = macScript(
  'JavaScript',
  `ObjC.import('AppKit');
function run([path]) {
  const picture = $.NSBitmapImageRep.alloc.initWithBitmapDataPlanesPixelsWidePixelsHighBitsPerSampleSamplesPerPixelHasAlphaIsPlanarColorSpaceNameBytesPerRowBitsPerPixel(
    null, 32, 32, 8, 4, true, false, $.NSDeviceRGBColorSpace, 0, 0);
  $.NSGraphicsContext.setCurrentContext($.NSGraphicsContext.graphicsContextWithBitmapImageRep(picture));
  $.NSWorkspace.sharedWorkspace.iconForFile(path).drawInRect($.NSMakeRect(0, 0, 32, 32));
  const png = picture.representationUsingTypeProperties($.NSBitmapImageFileTypePNG, $.NSDictionary.dictionary);
  return ObjC.unwrap(png.base64EncodedStringWithOptions(0));
}`,
);

/** Lets the user choose a program and prints its path. */
export const macChooseApplicationScript = macScript(
  'AppleScript',
  `on run argv
  POSIX path of (choose application with prompt "Choose an application to open the file" as alias)
end run`,
);

/** Prints the programs that open files with this extension, which must be a dot with letters and digits. */
export const windowsOpenWithScript = (extension: string): string => `$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false)
$extension = '${extension}'
$classes = 'Registry::HKEY_CLASSES_ROOT'
$chosen = "HKCU:\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts\\$extension"
$found = [Collections.Generic.List[object]]::new()
$seen = @{}

function Read-Value($key, $name) { (Get-Item -LiteralPath $key).GetValue($name) }

function Add-Handler($kind, $handler, $isDefault) {
  if ([string]::IsNullOrWhiteSpace($handler)) { return }
  $base = if ($kind -eq 'application') { "$classes\\Applications\\$handler" } else { "$classes\\$handler" }
  try { $command = Read-Value "$base\\shell\\open\\command" '' } catch { return }
  if ($command -notmatch '^\\s*(?:"([^"]+\\.exe)"|(\\S+\\.exe))') { return }
  $path = [Environment]::ExpandEnvironmentVariables("$($Matches[1])$($Matches[2])")
  if (-not [IO.Path]::IsPathRooted($path) -or -not [IO.File]::Exists($path)) { return }
  if ($seen[$path.ToLowerInvariant()]) { return }
  $seen[$path.ToLowerInvariant()] = $true
  $name = try { Read-Value $base 'FriendlyAppName' } catch { '' }
  if ([string]::IsNullOrWhiteSpace($name) -or $name.StartsWith('@')) {
    $name = [Diagnostics.FileVersionInfo]::GetVersionInfo($path).FileDescription
  }
  if ([string]::IsNullOrWhiteSpace($name)) { $name = [IO.Path]::GetFileNameWithoutExtension($path) }
  $found.Add([pscustomobject]@{ path = $path; name = $name; isDefault = $isDefault })
}

$default = try { Read-Value "$chosen\\UserChoice" 'ProgId' } catch { try { Read-Value "$classes\\$extension" '' } catch { '' } }
Add-Handler 'identifier' $default $true
$identifiers = try { (Get-Item -LiteralPath "$classes\\$extension\\OpenWithProgids").GetValueNames() } catch { @() }
foreach ($identifier in $identifiers) { Add-Handler 'identifier' $identifier $false }
try {
  $list = Get-Item -LiteralPath "$chosen\\OpenWithList"
  $programs = $list.GetValueNames() | Where-Object { $_ -ne 'MRUList' } | ForEach-Object { $list.GetValue($_) }
} catch { $programs = @() }
foreach ($program in $programs) { Add-Handler 'application' $program $false }
ConvertTo-Json -Compress -InputObject @($found)`;
