import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startModels } from './models/index.ts';
import { startOnlineService } from './online-service/index.ts';
import type { SignInCode } from './online-service/sign-in.ts';

export interface StandInsOptions {
  /** Folder that keeps sign-ins and ports, so that the next start finds what the program has stored. */
  profile: string;
  onSignInCode(sent: SignInCode): void;
}

export interface StandIns {
  serviceOrigin: string;
  /** The authority that the program has to trust, as PEM text. */
  certificateAuthority: string;
  /** For a custom provider of any protocol; every key is good. */
  modelsUrl: string;
  stop(): Promise<void>;
}

/** What lies outside the program, on this computer. */
export async function startStandIns({ profile, onSignInCode }: StandInsOptions): Promise<StandIns> {
  mkdirSync(profile, { recursive: true });
  const portsFile = join(profile, 'stand-in-ports.json');
  const ports = existsSync(portsFile) ? (JSON.parse(readFileSync(portsFile, 'utf8')) as Ports) : {};

  const models = await onFreePort(ports.models, (port) => startModels({ port }));
  const sessionsFile = join(profile, 'stand-in-sessions.json');
  const service = await onFreePort(ports.service, (port) =>
    startOnlineService({
      port,
      modelsUrl: models.url,
      sessionsFile,
      onSignInCode,
      shareDomains: true,
      isFurnished: true,
    }),
  );
  const used: Ports = { models: portOf(models.url), service: portOf(service.origin) };
  writeFileSync(portsFile, JSON.stringify(used));
  return {
    serviceOrigin: service.origin,
    certificateAuthority: service.certificateAuthority,
    modelsUrl: models.url,
    async stop() {
      await Promise.all([service.stop(), models.stop()]);
    },
  };
}

interface Ports {
  models?: number;
  service?: number;
}

const portOf = (url: string): number => Number(new URL(url).port);

/** The port of the last start, or any when somebody else has taken it or Windows has set it aside since. */
async function onFreePort<Server>(
  port: number | undefined,
  start: (port?: number) => Promise<Server>,
): Promise<Server> {
  try {
    return await start(port);
  } catch (error) {
    if (!['EADDRINUSE', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
    return start();
  }
}
