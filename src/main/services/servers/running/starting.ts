import { abortable, abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { errorOf, FailureError, knownFailureOf } from '#node/failure';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { endGameIn, gameRunningIn } from '#node/game-process';
import { findInstalledLoader } from '#node/installed-loader';
import { isStartedByOwnScript, noteJavaOfScript, readJavaOfScript } from '#node/launch-file';
import { checkWorldsAreFree } from '#node/open-worlds';
import { CONTENT_MOD } from '#shared/rules/content-mod';
import { isModpackRow, serverModListEntry } from '#shared/rules/installed-content';
import { editionOf, loaderAmong, serverKindOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { formatStage, type Stage, stageOf } from '#shared/texts/stages';
import type { StartServerBody } from '#shared/types/control/game';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { StoredServer } from '#shared/types/server-record';
import { sendToRenderer } from '../../app/broadcast';
import { getMcConnectionForDir } from '../control-service';
import {
  checkAndFixJavaPath,
  type JavaRepairOptions,
  javasFor,
  missingJava,
  nameOfJava,
  probeJava,
  saveJavaPath,
} from '../java';
import { checkFolderTakesChanges, checkWorldIsConnected, getServerRecord, updateServerInList } from '../list';
import {
  addLogLineToCache,
  sendCommand,
  setCachedServerStatus,
  setRunningGame,
  updateRunningGame,
} from '../live';
import { readServerProperties } from '../properties';
import { isLog4jFix } from '../versions';
import { needsFloodgate, withFloodgate } from './floodgate';
import { getGameStatus, showPreparation } from './game';
import { agreeToRestart, startMcServerWithSecurity } from './java-security';
import { claimListenPort, releaseListenPort } from './listen-port';
import type { Run, StartReason } from './run';
import { findMissingMods, syncFolderToLatestList, trackFailedUpdates } from './settings';
import { isOfDisk, programFailureOf, syncWarnings } from './sync-warnings';

const DEFAULT_JAVA = 'java';
/** The pause between the end of a start and the message in the game that reports it. */
const GREETING_MS = 750;

export async function findServerWithFolder(serverId: string): Promise<StoredServer> {
  const server = await getServerRecord(serverId);
  if (!server?.serverPath) throw new FailureError('serverNotFound', { serverId });
  return server;
}

/** Thrown to skip the remaining start steps when the game is already running. */
export class GameIsRunning extends Error {}

/** Throws if the folder cannot be used, and `GameIsRunning` if its game is already running. */
export async function checkFolder(run: Run): Promise<void> {
  const { serverPath = '' } = run.record;
  await checkFolderTakesChanges(run.record);
  await checkWorldIsConnected(run.record);
  const service = getMcConnectionForDir(serverPath);
  const game = service && (await getGameStatus(service));
  if (!service || !game?.running) return;
  run.service = service;
  run.pid = game.pid ?? undefined;
  throw new GameIsRunning();
}

/**
 * Stops a game that still runs in the folder, for example from an earlier run of the application. The game saves first.
 */
export async function endLeftoverGame({ serverId, record }: Run): Promise<void> {
  const { name, serverPath = '' } = record;
  if (await gameRunningIn(serverPath)) {
    reportStage(serverId, stageOf('endingLeftoverGame'));
    await endGameIn(serverPath).catch((cause) => {
      throw new FailureError('leftoverGame', { server: name }, { cause });
    });
  }
  await checkWorldsAreFree(serverPath);
}

const KEEPS_PORTS: readonly StartReason[] = ['restart', 'scheduled restart', 'crash', 'creation'];

/** Moves the server to another port if its own is taken, and adds a note for the user, who has to tell the players. */
export async function claimServerPorts({ serverId, record, notes, reason }: Run): Promise<void> {
  // The previous run may still hold its ports.
  if (!KEEPS_PORTS.includes(reason)) releaseListenPort(serverId);
  const moved = await claimListenPort(record);
  if (!moved || reason === 'creation') return; // a new server has no players yet
  notes.push({ code: 'portMoved', values: { server: record.name, taken: moved.from, port: moved.to } });
}

/** Shows the current stage of a start in the console and in the window. */
export function reportStage(serverId: string, phrase: Stage): void {
  const status = formatStage(phrase);
  addLogLineToCache(serverId, status, phrase);
  sendToRenderer(IPC_CHANNELS.SERVER_STATUS_UPDATE, { serverId, status, phrase });
}

/** These starts keep the recorded Java: the user has just chosen it in the wizard, or the server ran with it before. */
const KEEPS_JAVA: readonly StartReason[] = ['creation', 'crash'];

/** Uses the last version and its Java, because the folder still contains that version. */
function restoreLastPlayedVersion(run: Run): void {
  const { playedVersion, playedJavaPath } = run.record;
  if (!playedVersion || !playedJavaPath || playedVersion === run.record.version) return;
  run.server = { ...run.record, version: playedVersion, javaPath: playedJavaPath };
}

/**
 * The major versions of Java that support a server; undefined if unknown. Some modpacks run old versions of the game on
 * a newer Java, with a script of their own, so the table does not count once such a script has worked, here or on the
 * computer of another member.
 */
async function findFittingJavas(server: StoredServer): Promise<readonly number[] | undefined> {
  const { serverPath = '', version, playedVersion, playedJavaPath } = server;
  if (!(await withFolderTimeout(serverPath, () => isStartedByOwnScript(serverPath)))) return javasFor(server);
  if (playedJavaPath !== undefined && playedVersion === version) return undefined;
  const java = await withFolderTimeout(serverPath, () => readJavaOfScript(serverPath));
  return java === undefined ? javasFor(server) : [java];
}

/** Whether a script of the pack or of the user would run on a newer Java than usual, which only the user chooses. */
async function runsScriptOnNewerJava(
  { serverPath = '' }: StoredServer,
  javaPath: string,
  fitting: readonly number[],
): Promise<boolean> {
  const major = Number(/^jdk-(\d+)$/.exec(await nameOfJava(javaPath))?.[1]);
  return (
    major > Math.max(...fitting) && withFolderTimeout(serverPath, () => isStartedByOwnScript(serverPath))
  );
}

/** Finds or downloads the Java for a run. */
export const findJava = (run: Run, signal: AbortSignal): Promise<void> =>
  provideJava(run, signal, { onStage: (stage) => reportStage(run.serverId, stage) });

async function provideJava(
  run: Run,
  signal: AbortSignal,
  options: Pick<JavaRepairOptions, 'onStage' | 'mustFit'>,
): Promise<void> {
  if (run.reason === 'crash') restoreLastPlayedVersion(run);
  const { serverId, record, reason } = run;
  if (editionOf(record.serverType) === 'bedrock') return;
  const fitting = KEEPS_JAVA.includes(reason) ? undefined : await abortable(findFittingJavas(record), signal);
  const needed = run.neededJava ?? fitting?.[0];
  const recorded = record.javaPath ?? DEFAULT_JAVA;
  const javaPath = run.wantsFittingJava && needed ? `jdk-${needed}` : recorded;
  const isChosen = fitting && (await runsScriptOnNewerJava(record, javaPath, fitting));
  const search = { ...options, signal, fitting: isChosen ? undefined : fitting, recorded };
  const java = await checkAndFixJavaPath(javaPath, serverId, search);
  if (!java.ok) throw await missingJava(record.name, javaPath, search.fitting);
  run.server = { ...record, javaPath: java.javaPath };
}

/**
 * Reports the chosen Java as the cause of a failed start if it does not support the server's version, or if the console
 * asked for another one that can be used.
 */
export async function detectIncompatibleJava(run: Run, asked?: number): Promise<void> {
  const { name: server, version = '', javaPath = DEFAULT_JAVA } = run.record;
  const fitting = await findFittingJavas(run.record);
  const java = (await probeJava(javaPath).catch(() => undefined))?.majorVersion;
  const isUsable =
    asked &&
    (!fitting ||
      fitting.includes(asked) ||
      (await runsScriptOnNewerJava(run.record, `jdk-${asked}`, fitting)));
  const usual = java && fitting?.includes(java) ? undefined : fitting?.[0];
  const needed = isUsable ? asked : usual;
  if (!java || !needed || needed === java) return;
  run.failure = new FailureError('javaDoesNotFit', { server, version, java, needed });
}

/** Without Floodgate, Geyser admits only Bedrock players who also own the Java Edition. */
export async function addFloodgate(run: Run): Promise<void> {
  if (!needsFloodgate(run.record)) return;
  run.server = { ...run.record, ...withFloodgate(run.record) };
  await updateServerInList(run.serverId, (now) => (needsFloodgate(now) ? withFloodgate(now) : {}));
}

/** Updates jar, mods, plugins and settings from the record. Failures become warnings and do not prevent the start. */
export async function syncServerFolder(run: Run, signal: AbortSignal): Promise<void> {
  const { service, serverId, record } = run;
  if (!service) return;
  const endPreparation = showPreparation(service, serverId);
  const { failures, missing } = await run
    .askOutside((outsideMs) => syncFolderToLatestList(service, record, { signal, outsideMs }))
    .finally(endPreparation);
  run.missingMods = missing.filter(({ kind }) => kind === 'mod').map(({ name }) => name);
  run.diskFailure = failures.find(isOfDisk)?.failure;
  run.areModsCompared = run.missingMods.length > 0 || failures.every(({ step }) => step !== 'requiredMods');
  trackFailedUpdates(record, failures);
  run.notes.push(...syncWarnings(record.name, { failures, missing }));
  const programFailure = failures.find(({ step }) => step === 'serverJar');
  if (!programFailure) return;
  run.programFailure = programFailureOf(record.name, programFailure);
  restoreLastPlayedVersion(run);
}

const needsMods = ({ required_mods = [] }: StoredServer) =>
  required_mods.some((row) => serverModListEntry(row) && !isModpackRow(row) && row.enabled !== false);

/** A world that is loaded without one of its mods permanently loses the blocks and items of that mod. */
export function checkMods(run: Run): void {
  const { record, missingMods, acceptedMods, acceptsMissingMods } = run;
  if (acceptsMissingMods) return;
  if (!run.areModsCompared && needsMods(record)) {
    throw new FailureError('requiredModsUnknown', { server: record.name });
  }
  const mods = missingMods.filter((name) => !acceptedMods.includes(name));
  if (mods.length === 0) return;
  if (run.diskFailure) throw errorOf(run.diskFailure);
  if (mods.join() === CONTENT_MOD.name) throw new FailureError('contentModNeeded', { server: record.name });
  throw new FailureError('requiredModsMissing', { server: record.name, mods: mods.join(', ') });
}

/** Remembers the settings of the running game, because the user may save others for the next start. */
export async function recordRunningGame({ serverId, record }: Run): Promise<void> {
  const text = await readServerProperties(record.serverPath ?? '');
  // Earlier steps of this start may have added mods to the record.
  const { required_mods } = (await getServerRecord(serverId)) ?? record;
  setRunningGame(
    { ...record, required_mods },
    parseServerPropertiesRobust(text, record.serverType).properties,
  );
}

const startBody = (record: StoredServer, log4jFix: readonly string[] = []): StartServerBody => ({
  javaPath: record.javaPath ?? DEFAULT_JAVA,
  ramMB: record.ram,
  noNogui: record.enableNogui === false,
  // The record may contain the fix for another version.
  extraJvmArgs: [...(record.jvmArgs ?? []).filter((argument) => !isLog4jFix(argument)), ...log4jFix],
});

const securityContext = ({ serverId, record, isUnattended, reusesAgreement }: Run, signal: AbortSignal) => ({
  serverId,
  serverDirectory: record.serverPath ?? '',
  serverName: record.name,
  signal,
  isUnattended,
  reusesAgreement,
});

export async function launchGame(run: Run, signal: AbortSignal): Promise<void> {
  const { service, serverId, record } = run;
  if (!service) throw new Error('A game cannot be launched without its control service');
  const started = await run
    .askOutside((outsideMs) =>
      startMcServerWithSecurity(service, startBody(record, run.log4jFix), {
        ...securityContext(run, signal),
        outsideMs,
        onRuntimeResolved: (javaPath) => saveJavaPath(serverId, javaPath, record.javaPath),
      }),
    )
    .catch((error) => {
      const isProgramMissing = knownFailureOf(error)?.code === 'serverProgramMissing';
      throw (isProgramMissing && run.programFailure) || error;
    });
  run.pid = started.pid;
}

/**
 * Throws if the next start would fail because the folder, Java, a mod or the user's approval of the start script is
 * missing, so that the server can keep running.
 */
export async function checkRestart({ service }: Run, next: Run, signal: AbortSignal): Promise<void> {
  next.server = await findServerWithFolder(next.serverId);
  await checkFolderTakesChanges(next.server);
  await checkWorldIsConnected(next.server);
  if (!service || editionOf(next.server.serverType) === 'bedrock') return;
  await provideJava(next, signal, { mustFit: true });
  if (next.reason !== 'crash') {
    next.missingMods = await findMissingMods(service, next.record, signal);
    next.areModsCompared = true;
    checkMods(next);
  }
  await agreeToRestart(service, startBody(next.record), securityContext(next, signal));
}

/** Some games report a title such as "1.21.6 Release Candidate 1" instead of a version id. */
const isVersionId = (reportedVersion: string): boolean => /^[\w.-]+$/.test(reportedVersion);

/**
 * The version to store in the record. With a mod loader, the version that the game reports counts, because modpacks and
 * users can replace the game in the folder, and for the Bedrock Edition, because each start updates it. For other servers
 * the record decides which version the next start downloads.
 */
export const versionPlayed = (
  { serverType, version }: Pick<StoredServer, 'serverType' | 'version'>,
  reportedVersion = '',
): string | undefined =>
  isVersionId(reportedVersion) && serverKindOf(serverType)?.isOneJar === false ? reportedVersion : version;

/** Saves the version that a game has reported, for the next start. */
export const saveVersionPlayed = (serverId: string, reportedVersion: string): Promise<unknown> =>
  updateServerInList(serverId, (now) => ({ version: versionPlayed(now, reportedVersion) })).catch((error) =>
    console.error('[startExistingServer] The version was not saved:', messageOf(error)),
  );

type LoaderFields = Pick<StoredServer, 'serverType' | 'loaderType' | 'loaderVersion'>;

/**
 * The loader that a modded server really runs, if the record names another. The script of a modpack chooses it, and
 * friends who host or join the server need the same one.
 */
export async function findOtherLoader(server: StoredServer): Promise<LoaderFields | undefined> {
  const { serverPath, serverType, loaderType, loaderVersion } = server;
  if (!serverPath || !loaderAmong(serverType)) return undefined;
  const installed = await withFolderTimeout(serverPath, () => findInstalledLoader(serverPath)).catch(
    () => undefined,
  );
  if (!installed || (installed.loader === serverType && installed.loaderVersion === loaderVersion))
    return undefined;
  return {
    serverType: installed.loader,
    loaderVersion: installed.loaderVersion,
    ...(loaderType && { loaderType: installed.loader }),
  };
}

/** Saves the loader that really runs, unless the user has chosen another one since the start. */
export async function saveLoader(run: Run): Promise<void> {
  const { serverId, record } = run;
  const loader = await findOtherLoader(record);
  if (!loader) return;
  run.server = { ...record, ...loader };
  updateRunningGame(serverId, loader);
  await updateServerInList(serverId, (now) =>
    now.loaderVersion === record.loaderVersion && now.serverType === record.serverType ? loader : {},
  );
}

/** Notes the Java of a start script for the other members of a shared world. */
export async function saveJavaOfScript({ record }: Run): Promise<void> {
  const { serverPath = '', serverType, javaPath = DEFAULT_JAVA } = record;
  if (editionOf(serverType) === 'bedrock' || !(await isStartedByOwnScript(serverPath))) return;
  const java = await probeJava(javaPath);
  if (java) await noteJavaOfScript(serverPath, java.majorVersion);
}

/** Publishes the version that really runs, which differs from the record if an update could not be downloaded. */
export async function saveGameVersion(run: Run): Promise<void> {
  const { serverId, service, record } = run;
  const reportedVersion = (service && (await getGameStatus(service)))?.gameVersion ?? '';
  if (reportedVersion === record.version || !isVersionId(reportedVersion)) return;
  run.server = { ...record, version: reportedVersion };
  setCachedServerStatus({ serverId, version: reportedVersion });
  if (versionPlayed(record, reportedVersion) !== reportedVersion) return;
  updateRunningGame(serverId, { version: reportedVersion });
  // Keeps a version that the user has chosen since the start.
  await updateServerInList(serverId, (now) =>
    now.version === record.version ? { version: reportedVersion } : {},
  );
}

/** Saves the time, and version and Java for starts that reuse the program in the folder, as after a crash. */
export async function saveStart({ serverId, record }: Run): Promise<void> {
  const now = Date.now();
  const lastRun = { playedVersion: record.version, playedJavaPath: record.javaPath };
  // Players know the ports now, so they must not change again without a notice.
  const times = { lastActive: now, lastStartedAt: now };
  await updateServerInList(serverId, { ...lastRun, ...times, isFreshCopy: undefined });
}

export async function sendGreeting({ serverId }: Run, signal: AbortSignal): Promise<void> {
  await abortableSleep(GREETING_MS, signal);
  await sendCommand(serverId, '/say VezorIvarive Setup Complete');
}
