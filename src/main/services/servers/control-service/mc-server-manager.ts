import { dirname, join, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { FailureError } from '#node/failure';
import { SerialQueue } from '#node/serial-queue';
import { SingleFlight } from '#node/single-flight';
import { application } from '../../../application';
import { getServerRecord, readServerList } from '../list';
import type { McServerConnection } from './mc-server-client';
import { type ServiceExit, type ServiceLimits, ServiceProcess } from './service-process';

export interface McServerConnectionOfServer extends McServerConnection {
  readonly serverPath: string;
}

export interface McServerProcessState {
  readonly alive: boolean;
  readonly pid?: number;
  readonly exitCode: number | null;
  readonly signal: string | null;
  /** Milliseconds since the epoch. */
  readonly exitedAt: number | null;
}

const connectionOf = ({ url, token }: ServiceProcess): McServerConnection => ({ url, token });

/** The control services of this host, at most one per folder. */
export class ServiceRegistry {
  readonly #services = new Map<string, ServiceProcess>();
  readonly #launches = new SerialQueue();
  readonly #spawns = new SingleFlight<string, ServiceProcess>();
  readonly #ends = new Map<string, Promise<void>>();
  readonly #lastExits = new Map<string, ServiceExit & { readonly at: number }>();

  constructor(
    private readonly program: {
      readonly script: string;
      readonly dataDir: string;
      readonly limits?: Partial<ServiceLimits>;
    },
  ) {}

  /** Returns the folder's service, and starts one if necessary. Concurrent calls share the start. */
  async spawn(folder: string, javaPath: string): Promise<McServerConnection> {
    const serverDir = resolve(folder);
    const running = this.connection(serverDir);
    return running ?? connectionOf(await this.#spawns.run(serverDir, () => this.#start(serverDir, javaPath)));
  }

  connection(folder: string): McServerConnection | null {
    const service = this.#services.get(resolve(folder));
    return service?.isAlive ? connectionOf(service) : null;
  }

  /** Stops the folder's service after its game has saved. */
  async stop(folder: string): Promise<void> {
    const serverDir = resolve(folder);
    // Waits for a running start, so the Java path is not used.
    if (this.#spawns.has(serverDir)) await this.spawn(serverDir, '').catch(() => {});
    const service = this.#services.get(serverDir);
    if (service) {
      this.#services.delete(serverDir);
      const end = service.end().finally(() => this.#ends.delete(serverDir));
      this.#ends.set(serverDir, end);
    }
    await this.#ends.get(serverDir);
  }

  /** Also stops services that are still starting. */
  async stopAll(): Promise<void> {
    const folders = new Set([...this.#services.keys(), ...this.#spawns.keys(), ...this.#ends.keys()]);
    await Promise.all(Array.from(folders, (folder) => this.stop(folder)));
  }

  state(folder: string): McServerProcessState | null {
    const serverDir = resolve(folder);
    const service = this.#services.get(serverDir);
    if (service?.isAlive) {
      return { alive: true, pid: service.pid, exitCode: null, signal: null, exitedAt: null };
    }
    const last = this.#lastExits.get(serverDir);
    return last ? { alive: false, exitCode: last.code, signal: last.signal, exitedAt: last.at } : null;
  }

  async #start(serverDir: string, javaPath: string): Promise<ServiceProcess> {
    await this.#ends.get(serverDir); // two services must not use the same folder
    // Launching a process blocks the event loop, so other work gets a turn between two launches.
    const service = await this.#launches.run(async () => {
      await setImmediate();
      // A new service would outlive the application.
      if (application.isQuiting) throw new FailureError('appClosing', { app: application.name });
      return new ServiceProcess({ ...this.program, serverDir, javaPath });
    });
    void service.exited.then((exit) => this.#noteExit(serverDir, service, exit));
    await service.untilReady();
    this.#services.set(serverDir, service);
    return service;
  }

  #noteExit(serverDir: string, service: ServiceProcess, exit: ServiceExit): void {
    this.#lastExits.set(serverDir, { ...exit, at: Date.now() });
    if (this.#services.get(serverDir) === service) this.#services.delete(serverDir);
  }
}

const registry = new ServiceRegistry({
  script: join(dirname(application.bridgeScript), 'mc_server.js'),
  dataDir: application.userDataDir,
});

/** Returns the folder's service, and starts one if necessary. */
export const spawnMcServerForDir = (serverDir: string, javaPath: string): Promise<McServerConnection> =>
  registry.spawn(serverDir, javaPath);

/** Returns the folder's running service, or null. */
export const getMcConnectionForDir = (serverDir: string): McServerConnection | null =>
  registry.connection(serverDir);

/** Returns the server's running service, or null. Never throws. */
export async function getMcConnectionForServerId(
  serverId: string,
): Promise<McServerConnectionOfServer | null> {
  const serverPath = (await getServerRecord(serverId).catch(() => undefined))?.serverPath;
  const connection = serverPath && registry.connection(serverPath);
  return connection ? { ...connection, serverPath: resolve(serverPath) } : null;
}

/** Like `spawnMcServerForDir`, with the Java from the server's record. */
export async function getOrSpawnMcConnectionForDir(serverDir: string): Promise<McServerConnection> {
  const running = registry.connection(serverDir);
  if (running) return running;
  const folder = resolve(serverDir);
  const record = (await readServerList()).find(
    ({ serverPath }) => serverPath && resolve(serverPath) === folder,
  );
  return registry.spawn(folder, record?.javaPath || 'java');
}

export async function getOrSpawnMcConnectionForServerId(
  serverId: string,
): Promise<McServerConnectionOfServer> {
  const record = await getServerRecord(serverId);
  if (!record?.serverPath) throw new Error(`Server ${serverId} not found in servers.json`);
  const connection = await registry.spawn(record.serverPath, record.javaPath || 'java');
  return { ...connection, serverPath: resolve(record.serverPath) };
}

/**
 * Stops the folder's service and its game. Resolves when both have ended, which may take as long as saving the world.
 * If a hanging service had to be killed, its game keeps running.
 */
export const stopMcServerForDir = (serverDir: string): Promise<void> => registry.stop(serverDir);

/** Stops all services when the application quits, like `stopMcServerForDir`. */
export const stopAllMcServers = (): Promise<void> => registry.stopAll();

/** The state of the folder's last service; null if there was none. */
export const getMcServerProcessDebugState = (serverDir: string): McServerProcessState | null =>
  registry.state(serverDir);
