import { join } from 'node:path';
import { abortable, Deadline } from '#node/cancellation';
import { errorOf } from '#node/failure';
import { PACK_OF_PLAYERS } from '#node/pack-index';
import { exists } from '#node/paths';
import { gameModeOf, valueForGame } from '#shared/rules/game-settings';
import { portProperties } from '#shared/rules/listen-ports';
import { editionOf, serverKindOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { readGameVersion } from '#shared/rules/startup-line';
import type { Failure } from '#shared/texts/failures';
import { type Stage, stageOf } from '#shared/texts/stages';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { PrepareRequest } from '#shared/types/prepare-request';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelSelection } from '#shared/types/tunnels';
import type { CustomJarFile, WizardConfig } from '#shared/types/wizard-config';
import { analyticsService } from '../../app/analytics';
import { withCurseForgeFiles } from '../../content/curseforge';
import { askService, getMcConnectionForDir, relayConsoleWs, spawnMcServerForDir } from '../control-service';
import { checkPathForServer } from '../folders';
import { checkAndDownloadJava, checkJavaRuns } from '../java';
import { getServerRecord, upsertServerInList } from '../list';
import { addLogLineListener, addLogLineToCache, getLogCacheForServer, updateRunningGame } from '../live';
import { readServerProperties, updateServerProperties } from '../properties';
import {
  claimPortForNewServer,
  findOtherLoader,
  getCompanionPort,
  startNewServer,
  stopExistingServer,
  versionPlayed,
} from '../running';
import { fetchMinecraftVersions, getLog4jPatchInfo, placeLog4jSettings } from '../versions';
import { settingsOfWorldIn } from '../worlds';
import { classifyServerError } from './errors';
import {
  buildMcCreateBody,
  isUsualMotd,
  nameProperties,
  withBedrockVersion,
  withContent,
} from './new-server';
import { runMcCreateWithStream } from './preparation';
import type { CreationProgress } from './progress';
import { beginServerFolder, checkFolderIsBegun, discardServerFolder } from './server-folder';

/** The state of a creation, which its steps share. */
export interface Creation {
  readonly config: WizardConfig;
  /** The folders of other running creations. */
  readonly begunFolders: readonly string[];
  readonly tunnelSelection?: TunnelSelection;
  readonly stripLauncherScriptsForLoaderInstall?: boolean;
  readonly progress: CreationProgress;
  /** Aborted when the user cancels the creation. */
  readonly signal: AbortSignal;
  /** The record for the list, which the steps complete. */
  server: ServerRecord & { readonly serverPath: string };
  hasFolder: boolean;
  /** Copies of the user's jars in the new folder. */
  userJars: readonly CustomJarFile[];
  hasFetchedJava: boolean;
  port: number;
  /** What the first start could not set up. */
  warnings: readonly Failure[];
  /** Why players from outside the local network may be unable to join. */
  tunnelFailure?: Failure;
}

/** Deletes the folder, if this creation has created it. */
export async function removeFolder({ server, hasFolder }: Creation): Promise<void> {
  if (hasFolder) await discardServerFolder(server.serverPath);
}

/** Stops the game and the control service of a cancelled creation. */
export const stopPrograms = ({ server }: Creation): Promise<unknown> =>
  stopExistingServer(server.id, { force: true, waitForFullState: true });

export async function beginFolder(creation: Creation, signal: AbortSignal): Promise<void> {
  checkPathForServer(creation.server.serverPath, creation.server.serverType);
  await beginServerFolder(creation.config.serverDirectory, creation.begunFolders, signal);
  creation.hasFolder = true;
}

/** Uses the latest release if the user has not chosen a version. */
export async function chooseVersion(creation: Creation, signal: AbortSignal): Promise<void> {
  const { server } = creation;
  if (server.version || editionOf(server.serverType) === 'bedrock') return; // the Bedrock Edition has its own version numbers
  const { latest } = await abortable(fetchMinecraftVersions(), signal);
  creation.server = { ...server, version: latest.release };
}

export async function findJava(creation: Creation, signal: AbortSignal): Promise<void> {
  const { config, server, progress } = creation;
  const { javaPath } = server;
  if (!javaPath || !config.javaMajorVersion) return;
  const request = { javaPath, majorVersion: config.javaMajorVersion, serverId: server.id };
  const check = await abortable(
    checkAndDownloadJava(request, (stage) => progress.say(stage)),
    signal,
  );
  if (!check.success) throw check.failure ? errorOf(check.failure) : new Error(check.error);
  await checkJavaRuns(check.javaPath);
  creation.server = { ...server, javaPath: check.javaPath };
  creation.hasFetchedJava = check.downloaded;
}

/** Prepares the folder through the control service, and shows its output in the server's console. */
export async function fillFolder(creation: Creation, signal: AbortSignal): Promise<void> {
  const { config, progress, stripLauncherScriptsForLoaderInstall } = creation;
  await checkFolderIsBegun(creation.server.serverPath);
  const body = { ...buildMcCreateBody(creation.server, config), stripLauncherScriptsForLoaderInstall };
  const server = withContent(creation.server, body);
  const say = (stage: Stage) => progress.say(stage);
  // Starts the service only now, because it ends without requests while the user downloads files.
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
  // The chosen file may be gone by now.
  const packCopy = join(server.serverPath, PACK_OF_PLAYERS);
  const request = (await exists(packCopy)) ? { ...body, modpackPath: packCopy } : body;
  await withCurseForgeFiles(request, fill, say, signal);
  creation.server = await withBedrockVersion(server);
}

/** Protects versions with the Log4j vulnerability. */
export async function applyLog4jFix(creation: Creation, signal: AbortSignal): Promise<void> {
  const { server } = creation;
  if (serverKindOf(server.serverType)?.hasSafeLog || !server.version) return;
  const { jvmArgs } = await abortable(getLog4jPatchInfo(server.version), signal);
  await placeLog4jSettings(server.serverPath, jvmArgs); // not abortable: a late write would create a deleted folder again
  creation.server = { ...server, jvmArgs };
}

export async function writeSettings(creation: Creation): Promise<void> {
  const { config, server } = creation;
  await checkFolderIsBegun(server.serverPath);
  creation.port = await claimPortForNewServer(server);
  const text = await readServerProperties(server.serverPath);
  const { motd, hardcore } = parseServerPropertiesRobust(text, server.serverType).properties;
  const world = await settingsOfWorldIn(server.serverPath, server.serverType);
  // An imported world keeps its mode and difficulty: the wizard does not ask for them.
  const { gamemode = config.gamemode, difficulty } = config.importedWorld ? world : {};
  await updateServerProperties(server, {
    ...portProperties(server.serverType, creation.port),
    ...(isUsualMotd(String(motd ?? '')) && nameProperties(server)),
    ...(gamemode && {
      gamemode: valueForGame('gamemode', gameModeOf({ ...config, gamemode }), server.version),
    }),
    ...(difficulty && { difficulty: valueForGame('difficulty', difficulty, server.version) }),
    ...(config.forceGamemode && { 'force-gamemode': true }),
    // The game would add "false" at its first start, which later starts write to the world.
    ...(hardcore === undefined && world.isHardcore && { hardcore: true }),
  });
}

const MAX_START_ATTEMPTS = 5;
/** How long the game may load. The user may take longer to answer the questions before its launch. */
const MAX_LOAD_MS = 30 * 60_000;

type FailedStart = Extract<StartResult, { readonly success: false }>;

/** Whether a start failed because another program took the port before the game did. */
export const isPortTaken = (serverId: string, { error, failure }: FailedStart): boolean =>
  failure?.code === 'portOfOtherProgram' ||
  classifyServerError(getLogCacheForServer(serverId), error).categories.includes('port_conflict');

async function startWithinLimit(server: Creation['server'], signal: AbortSignal): Promise<StartResult> {
  const limit = new Deadline(signal);
  const extend = () => limit.setLimit(MAX_LOAD_MS);
  let hasGame = false;
  let stopListening = () => {};
  const onLaunched = () => {
    extend();
    stopListening = addLogLineListener(server.id, (line) => {
      hasGame ||= readGameVersion(line) !== undefined;
      if (!hasGame) extend(); // the script of a modpack may download its mods first
    });
  };
  try {
    return await abortable(startNewServer(server, onLaunched), limit.signal);
  } finally {
    stopListening();
    limit.end();
  }
}

/** Starts the new server and waits until it is ready for players. */
export async function startFirstTime(creation: Creation, signal: AbortSignal): Promise<void> {
  const { server, progress } = creation;
  for (let start = 1; ; start++) {
    const started = await startWithinLimit(server, signal);
    if (started.success) {
      creation.warnings = started.warnings ?? [];
      break;
    }
    if (start === MAX_START_ATTEMPTS || !isPortTaken(server.id, started)) {
      throw started.failure ? errorOf(started.failure) : new Error(started.error);
    }
    await writeSettings(creation); // with the next port
  }
  progress.say(stageOf('minecraftReady'));
  const service = getMcConnectionForDir(server.serverPath);
  const game = service && (await askService(service, 'GET /status'));
  const now = Date.now();
  const bedrockPort = getCompanionPort('geyser', server.id);
  const pid = game?.pid ?? undefined;
  const version = versionPlayed(server, game?.gameVersion);
  const runFields = { version, pid, bedrockPort, ...(await findOtherLoader(server)) };
  const lastRun = { playedVersion: version, playedJavaPath: server.javaPath };
  creation.server = { ...server, ...runFields, ...lastRun, lastActive: now, lastStartedAt: now };
}

/** Checks the folder first, because a listed server owns all files in it, and removing the server deletes them. */
export async function addToList({ server }: Creation): Promise<void> {
  await checkFolderIsBegun(server.serverPath);
  await upsertServerInList(server);
}

/** Adds mods that were listed after the start to the data that players receive. */
export async function updateRunningGameMods({ server: { id } }: Creation): Promise<void> {
  const record = await getServerRecord(id);
  if (record) updateRunningGame(id, { required_mods: record.required_mods });
}

export function trackSuccess({ server, config: { modpackName } }: Creation): void {
  void analyticsService.track('server_launch_success', {
    ram_allocated: server.ram ?? 0,
    server_type: server.serverType ?? 'unknown',
    minecraft_version: server.version ?? 'unknown',
    ...(server.isModpack && modpackName && { modpack_name: modpackName }),
  });
}
