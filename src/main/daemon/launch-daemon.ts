import { spawn, type ChildProcess } from 'node:child_process';
import { dirname } from 'node:path';
import { withSearchPath } from '../kit/environment.ts';
import { asTreeRoot } from '../kit/process-tree.ts';

export interface DaemonLaunch {
  /** The private runtime's executable; empty when it is not installed. */
  readonly runtime: string;
  readonly entry: string;
  readonly productFolder: string;
  readonly serviceOrigin: string;
  readonly machineToken: string;
  /** The certificate of the internal authority; empty without one. */
  readonly certificateFile: string;
}

/** Starts the daemon, which does not keep this program alive. The line to it tells it when this program has ended. */
export function launchDaemon(launch: DaemonLaunch, environment: NodeJS.ProcessEnv): ChildProcess {
  const { runtime, entry } = launch;
  const child = spawn(runtime || 'node', [entry], {
    ...asTreeRoot,
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    env: {
      ...withSearchPath(environment, runtime ? [dirname(runtime)] : []),
      ...daemonVariables(launch, environment),
    },
  });
  child.unref();
  child.channel?.unref();
  return child;
}

function daemonVariables(launch: DaemonLaunch, environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { productFolder, serviceOrigin, machineToken, certificateFile } = launch;
  return {
    NODE_ENV: environment.NODE_ENV ?? 'production',
    VARLUNE_CLOUD_URL: environment.VARLUNE_CLOUD_URL ?? serviceOrigin,
    VARLUNE_HOME: productFolder,
    VARLUNE_MACHINE_TOKEN: environment.VARLUNE_MACHINE_TOKEN ?? machineToken,
    LOKI_URL: environment.LOKI_URL ?? serviceOrigin,
    LOKI_TOKEN: environment.LOKI_TOKEN ?? '',
    ...(certificateFile && { NODE_EXTRA_CA_CERTS: certificateFile }),
  };
}
