/** What the user types to sign the installed agents in. On Windows they lie below the user's folder. */
export function signInCommands(
  platform: string | null,
  home: string,
): { readonly claude: string; readonly codex: string } {
  if (platform !== 'win32')
    return {
      claude: '~/.varlune/node/bin/claude /login',
      codex: '~/.varlune/node/bin/node ~/.varlune/node/bin/codex login',
    };
  const program = (name: string): string => quoted([home, '.varlune', 'node', `${name}.cmd`].join('\\'));
  return { claude: `${program('claude')} /login`, codex: `${program('codex')} login` };
}

/** PowerShell takes a quoted path for a text and no command. */
const quoted = (path: string): string => (path.includes(' ') ? `cmd /c "${path}"` : path);
