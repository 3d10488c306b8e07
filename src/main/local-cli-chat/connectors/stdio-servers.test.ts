import { expect, test } from 'vitest';
import { customMcpEnvironment } from './stdio-servers.ts';

const windows = { Path: 'C:\\Tools;C:\\Git;;c:\\tools', ProgramFiles: 'C:\\Program Files', OneDrive: 'C:\\Drive' };
const posix = {
  PATH: '/bin:/usr/bin:/bin',
  HOME: '/home/ada',
  SHELL: '() { :; }',
  API_KEY: 'secret',
  https_proxy: 'http://p',
  npm_config_globalconfig: '/etc/npmrc',
};

test.each<[string, Parameters<typeof customMcpEnvironment>[0], Record<string, string>]>([
  [
    'Windows',
    { platform: 'win32', runtimeFolder: 'C:\\node', baseEnv: windows },
    { PATH: 'C:\\node;C:\\Tools;C:\\Git', PROGRAMFILES: 'C:\\Program Files' },
  ],
  [
    'Windows with a search path of the user’s own',
    {
      platform: 'win32',
      runtimeFolder: 'C:\\node',
      baseEnv: windows,
      customEnv: { Path: 'C:\\Own', Programfiles: 'D:' },
    },
    { Path: 'C:\\node;C:\\Own', Programfiles: 'D:' },
  ],
  [
    'other systems',
    { platform: 'linux', runtimeFolder: '/node/bin', baseEnv: posix, customEnv: { KEY: 'value', Path: 'x' } },
    {
      PATH: '/node/bin:/bin:/usr/bin',
      HOME: '/home/ada',
      https_proxy: 'http://p',
      npm_config_globalconfig: '/etc/npmrc',
      KEY: 'value',
      Path: 'x',
    },
  ],
])('on %s a server gets only what it needs of the host’s environment', (_, options, expected) => {
  expect(customMcpEnvironment(options)).toEqual(expected);
});
