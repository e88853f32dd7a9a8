import { abortable } from '#node/cancellation';
import type { ServerRecord } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import { analyticsService } from '../../app/analytics';
import { getMcConnectionForDir, mcGet, relayConsoleWs, spawnMcServerForDir } from '../control-service';
import { checkAndDownloadJava } from '../java';
import { upsertServerInList } from '../list';
import { addLogLineToCache, getLogCacheForServer } from '../live';
import { updateServerProperties } from '../properties';
import { claimFreePort, startNewServer } from '../running';
import { fetchMinecraftVersions, getLog4jPatchInfo, placeLog4jSettings } from '../versions';
import { classifyServerError } from './errors';
import { buildMcCreateBody } from './new-server';
import { runMcCreateWithStream } from './preparation';
import type { CreationProgress } from './progress';
import { beginServerFolder } from './server-folder';

/** A server on its way, from the wish to its place in the list. */
export interface Creation {
  readonly config: WizardConfig;
  /** The folders of the other creations. */
  readonly begunFolders: readonly string[];
  readonly signal: AbortSignal;
  readonly progress: CreationProgress;
  /** As it will stand in the list. Each step knows more of it. */
  server: ServerRecord & { readonly serverPath: string };
  hasFolder: boolean;
  hasFetchedJava: boolean;
  port: number;
}

export async function beginFolder(creation: Creation): Promise<void> {
  await beginServerFolder(creation.config.serverDirectory, creation.begunFolders);
  creation.hasFolder = true;
}

/** Without a choice, it is the newest version that the vendor has released. */
export async function chooseVersion(creation: Creation): Promise<void> {
  const { server, signal } = creation;
  if (server.version) return;
  const { latest } = await abortable(fetchMinecraftVersions(), signal);
  creation.server = { ...server, version: latest.release };
}

export async function findJava(creation: Creation): Promise<void> {
  const { config, server, progress, signal } = creation;
  const { javaPath } = server;
  if (!javaPath || !config.javaMajorVersion) return;
  const wanted = { javaPath, majorVersion: config.javaMajorVersion, serverId: server.id };
  const found = await abortable(
    checkAndDownloadJava(wanted, (stage) => progress.say(stage)),
    signal,
  );
  if (!found.success) throw new Error(found.error);
  creation.server = { ...server, javaPath: found.javaPath };
  creation.hasFetchedJava = found.downloaded;
}

/** The control service does the work; what it says goes into the console of the server. */
export async function fillFolder({ config, server, progress, signal }: Creation): Promise<void> {
  const service = await spawnMcServerForDir(server.serverPath, server.javaPath ?? 'java');
  const closeConsole = relayConsoleWs(service.url, service.token, {
    serverId: server.id,
    onLine: (line) => addLogLineToCache(server.id, line),
  });
  try {
    const body = buildMcCreateBody(server, config);
    await runMcCreateWithStream(service, body, (stage) => progress.say(stage), signal);
  } finally {
    closeConsole();
  }
}

/** Some versions let players take a server over through its log. */
export async function protectLog(creation: Creation): Promise<void> {
  const { server, signal } = creation;
  if (server.serverType !== 'vanilla' || !server.version) return;
  const { jvmArgs } = await abortable(getLog4jPatchInfo(server.version), signal);
  await placeLog4jSettings(server.serverPath, jvmArgs); // waited for: it would bring back a folder that was deleted
  creation.server = { ...server, jvmArgs };
}

export async function writeSettings(creation: Creation): Promise<void> {
  const { config, server } = creation;
  creation.port = await claimFreePort(server);
  await updateServerProperties(server, {
    'server-port': creation.port,
    ...(config.gamemode && { gamemode: config.gamemode }),
  });
}

const MOST_STARTS = 5;

/** Between the choice of a port and the moment at which the game listens there, anybody can take it. */
const isPortTaken = ({ server }: Creation, error: string): boolean =>
  classifyServerError(getLogCacheForServer(server.id), error).categories.includes('port_conflict');

/** The server is ready for players when this succeeds. */
export async function startFirstTime(creation: Creation): Promise<void> {
  const { server, progress, signal } = creation;
  for (let start = 1; ; start++) {
    const started = await abortable(startNewServer(server), signal);
    if (started.success) break;
    if (start === MOST_STARTS || !isPortTaken(creation, started.error)) throw new Error(started.error);
    await writeSettings(creation); // with the next port
  }
  progress.say('Minecraft server is ready');
  const service = getMcConnectionForDir(server.serverPath);
  const game = service && ((await mcGet(service.url, service.token, '/status')) as { pid?: number } | null);
  const now = Date.now();
  creation.server = { ...server, pid: game?.pid, lastActive: now, lastStartedAt: now };
}

export const addToList = ({ server }: Creation): Promise<unknown> => upsertServerInList(server);

export function trackSuccess({ server }: Creation): void {
  void analyticsService.track('server_launch_success', {
    ram_allocated: server.ram ?? 0,
    server_type: server.serverType ?? 'unknown',
    minecraft_version: server.version ?? 'unknown',
  });
}
