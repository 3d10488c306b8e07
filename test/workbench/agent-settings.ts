import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const AGENT_SETTINGS = {
  '.claude/settings.json': JSON.stringify({
    env: { HTTPS_PROXY: 'http://127.0.0.1:9', NO_PROXY: '127.0.0.1,localhost', DISABLE_TELEMETRY: '1' },
  }),
  '.codex/config.toml': `check_for_update_on_startup = false
[analytics]
enabled = false
[features]
plugins = false
apps = false
remote_plugin = false
`,
};

/** The agents talk to nobody but the models on this computer. */
export function keepAgentsAtHome(home: string): void {
  for (const [file, text] of Object.entries(AGENT_SETTINGS)) {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    writeFileSync(join(home, file), text);
  }
}
