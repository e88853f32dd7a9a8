import { abortable } from '#node/cancellation';
import { errorOf, FailureError } from '#node/failure';
import { valueForGame } from '#shared/rules/game-settings';
import { portProperties, publicAddressIn } from '#shared/rules/listen-ports';
import { serverKindOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { Failure } from '#shared/texts/failures';
import { type Stage, stageOf } from '#shared/texts/stages';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { PrepareRequest } from '#shared/types/prepare-request';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelSelection } from '#shared/types/tunnels';
import type { WizardConfig } from '#shared/types/wizard-config';
import { analyticsService } from '../../app/analytics';
import { withCurseForgeFiles } from '../../content/curseforge';
import { askService, getMcConnectionForDir, relayConsoleWs, spawnMcServerForDir } from '../control-service';
import { checkAndDownloadJava, probeJava } from '../java';
import { getServerRecord, upsertServerInList } from '../list';
import { addLogLineToCache, getLogCacheForServer, noteRunningGame, runningGame } from '../live';
import { getCachedServerProperties, readServerProperties, updateServerProperties } from '../properties';
import { claimFreePort, portBeside, startNewServer, stopExistingServer, versionPlayed } from '../running';
import { fetchMinecraftVersions, getLog4jPatchInfo, placeLog4jSettings } from '../versions';
import { classifyServerError } from './errors';
import {
  buildMcCreateBody,
  isUsualMotd,
  nameProperties,
  withContent,
  withFilledVersion,
} from './new-server';
import { runMcCreateWithStream } from './preparation';
import type { CreationProgress } from './progress';
import { beginServerFolder, checkFolderIsBegun, discardServerFolder } from './server-folder';

/** A server on its way, from the wish to its place in the list. */
export interface Creation {
  readonly config: WizardConfig;
  /** The folders of the other creations. */
  readonly begunFolders: readonly string[];
  readonly tunnelSelection?: TunnelSelection;
  readonly stripLauncherScriptsForLoaderInstall?: boolean;
  readonly progress: CreationProgress;
  /** Aborted when the user cancels the creation. */
  readonly signal: AbortSignal;
  /** As it will stand in the list. Each step knows more of it. */
  server: ServerRecord & { readonly serverPath: string };
  hasFolder: boolean;
  hasFetchedJava: boolean;
  port: number;
  /** Why not everybody can join the finished server. */
  tunnelFailure?: Failure;
}

/** Removes what a creation has put into its folder. What was in the way there is none of it. */
export async function removeFolder({ server, hasFolder }: Creation): Promise<void> {
  if (hasFolder) await discardServerFolder(server.serverPath);
}

/** Ends the game of a server that will not be, and what fills its folder. */
export const endPrograms = ({ server }: Creation): Promise<unknown> =>
  stopExistingServer(server.id, { force: true, waitForFullState: true });

export async function beginFolder(creation: Creation, signal: AbortSignal): Promise<void> {
  await beginServerFolder(creation.config.serverDirectory, creation.begunFolders, signal);
  creation.hasFolder = true;
}

/** Without a choice, it is the newest version that the vendor has released. */
export async function chooseVersion(creation: Creation, signal: AbortSignal): Promise<void> {
  const { server } = creation;
  if (server.version || server.serverType === 'bedrock') return; // that edition counts in its own way
  const { latest } = await abortable(fetchMinecraftVersions(), signal);
  creation.server = { ...server, version: latest.release };
}

export async function findJava(creation: Creation, signal: AbortSignal): Promise<void> {
  const { config, server, progress } = creation;
  const { javaPath } = server;
  if (!javaPath || !config.javaMajorVersion) return;
  const wanted = { javaPath, majorVersion: config.javaMajorVersion, serverId: server.id };
  const found = await abortable(
    checkAndDownloadJava(wanted, (stage) => progress.say(stage)),
    signal,
  );
  if (!found.success) throw found.failure ? errorOf(found.failure) : new Error(found.error);
  await probeJava(found.javaPath).catch((cause) => {
    throw new FailureError('javaCannotRun', { path: found.javaPath }, { cause });
  });
  creation.server = { ...server, javaPath: found.javaPath };
  creation.hasFetchedJava = found.downloaded;
}

/** The control service does the work; what it says goes into the console of the server. */
export async function fillFolder(creation: Creation, signal: AbortSignal): Promise<void> {
  const { config, progress, stripLauncherScriptsForLoaderInstall } = creation;
  await checkFolderIsBegun(creation.server.serverPath);
  const body = { ...buildMcCreateBody(creation.server, config), stripLauncherScriptsForLoaderInstall };
  const server = withContent(creation.server, body);
  const say = (stage: Stage) => progress.say(stage);
  // A service that waits while the user fetches files would end itself.
  const fill = async (ready: PrepareRequest) => {
    const service = await spawnMcServerForDir(server.serverPath, server.javaPath ?? 'java');
    const closeConsole = relayConsoleWs(service, {
      serverId: server.id,
      onLine: (line, phrase) => addLogLineToCache(server.id, line, phrase),
    });
    try {
      await runMcCreateWithStream({ ...service, serverPath: server.serverPath }, ready, say, signal);
    } finally {
      closeConsole();
    }
  };
  await withCurseForgeFiles(body, fill, say, signal);
  creation.server = await withFilledVersion(server);
}

/** Some versions let players take a server over through its log. */
export async function protectLog(creation: Creation, signal: AbortSignal): Promise<void> {
  const { server } = creation;
  if (serverKindOf(server.serverType)?.hasSafeLog || !server.version) return;
  const { jvmArgs } = await abortable(getLog4jPatchInfo(server.version), signal);
  await placeLog4jSettings(server.serverPath, jvmArgs); // waited for: it would bring back a folder that was deleted
  creation.server = { ...server, jvmArgs };
}

export async function writeSettings(creation: Creation): Promise<void> {
  const { config, server } = creation;
  await checkFolderIsBegun(server.serverPath);
  creation.port = await claimFreePort(server);
  const { motd } = parseServerPropertiesRobust(await readServerProperties(server.serverPath)).properties;
  await updateServerProperties(server, {
    ...portProperties(server.serverType, creation.port),
    ...(isUsualMotd(motd) && nameProperties(server)),
    ...(config.gamemode && { gamemode: valueForGame('gamemode', config.gamemode, server.version) }),
    ...(config.forceGamemode && { 'force-gamemode': true }),
  });
}

const MOST_STARTS = 5;

type FailedStart = Extract<StartResult, { readonly success: false }>;

/** Between the choice of a port and the moment at which the game listens there, anybody can take it. */
export const isPortTaken = (serverId: string, { error, failure }: FailedStart): boolean =>
  failure?.code === 'portOfOtherProgram' ||
  classifyServerError(getLogCacheForServer(serverId), error).categories.includes('port_conflict');

/** The server is ready for players when this succeeds. */
export async function startFirstTime(creation: Creation, signal: AbortSignal): Promise<void> {
  const { server, progress } = creation;
  for (let start = 1; ; start++) {
    const started = await abortable(startNewServer(server), signal);
    if (started.success) break;
    if (start === MOST_STARTS || !isPortTaken(server.id, started)) {
      throw started.failure ? errorOf(started.failure) : new Error(started.error);
    }
    await writeSettings(creation); // with the next port
  }
  progress.say(stageOf('minecraftReady'));
  const service = getMcConnectionForDir(server.serverPath);
  const game = service && (await askService(service, 'GET /status'));
  const now = Date.now();
  const bedrockPort = portBeside('geyser', server.id);
  const pid = game?.pid ?? undefined;
  const version = versionPlayed(server, game?.gameVersion);
  // Its start found no record to note this in.
  const publicAddress = publicAddressIn(getCachedServerProperties(server.id)?.['server-udp-ports']);
  const found = { version, pid, bedrockPort, publicAddress };
  creation.server = { ...server, ...found, lastActive: now, lastStartedAt: now };
}

/** With its place in the list, a server owns what lies in its folder, and takes that along when it is removed. */
export async function addToList({ server }: Creation): Promise<void> {
  await checkFolderIsBegun(server.serverPath);
  await upsertServerInList(server);
}

/** Players also need the mods that were listed after the game was started. */
export async function noteListedMods({ server: { id } }: Creation): Promise<void> {
  const [record, game] = [await getServerRecord(id), runningGame(id)];
  if (!record || !game) return;
  noteRunningGame({ ...record, ...game.fields, required_mods: record.required_mods }, game.properties);
}

export function trackSuccess({ server, config: { modpackName } }: Creation): void {
  void analyticsService.track('server_launch_success', {
    ram_allocated: server.ram ?? 0,
    server_type: server.serverType ?? 'unknown',
    minecraft_version: server.version ?? 'unknown',
    ...(server.isModpack && modpackName && { modpack_name: modpackName }),
  });
}
