import { abortable, abortableSleep } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { endGameIn, gameRunningIn } from '#node/game-process';
import { checkWorldsAreFree } from '#node/held-worlds';
import { loaderAmong } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { type OnStage, type Stage, stageOf, wordStage } from '#shared/texts/stages';
import type { StartServerBody } from '#shared/types/control/game';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { StoredServer } from '#shared/types/server-record';
import { sendToRenderer } from '../../app/broadcast';
import { getMcConnectionForDir } from '../control-service';
import { checkAndFixJavaPath, javasFor, probeJava } from '../java';
import { checkFolderTakesChanges, getServerRecord, updateServerInList } from '../list';
import { addLogLineToCache, noteRunningGame, sendCommand, setCachedServerStatus } from '../live';
import { readServerProperties } from '../properties';
import { needsFloodgate, withFloodgate } from './floodgate';
import { askForGame } from './game';
import { agreeToRestart, startMcServerWithSecurity } from './java-security';
import { claimListenPort, releaseListenPort } from './listen-port';
import { whatIsNotInLine } from './not-in-line';
import type { Run, StartReason } from './run';
import { syncFolder, trackFailedUpdates } from './settings';

const DEFAULT_JAVA = 'java';
const GREETING_MS = 750;

/** A run begins with what the record says at that moment. */
export async function findServer(serverId: string): Promise<StoredServer> {
  const server = await getServerRecord(serverId);
  if (!server?.serverPath) throw new FailureError('serverNotFound', { serverId });
  return server;
}

/** Ends the steps of a start early: the game runs already, and the run joins it. */
export class GameIsRunning extends Error {}

export async function checkFolder(run: Run): Promise<void> {
  const { serverPath = '' } = run.record;
  await checkFolderTakesChanges(run.record);
  const service = getMcConnectionForDir(serverPath);
  const game = service && (await askForGame(service));
  if (!service || !game?.running) return;
  run.service = service;
  run.pid = game.pid ?? undefined;
  throw new GameIsRunning();
}

/** Lets a game save and end that an earlier run of the application, or anybody else, has left running in the folder. */
export async function endLeftoverGame({ serverId, record }: Run): Promise<void> {
  const { name, serverPath = '' } = record;
  if (await gameRunningIn(serverPath)) {
    tellStage(serverId, stageOf('endingLeftoverGame'));
    await endGameIn(serverPath).catch((cause) => {
      throw new FailureError('leftoverGame', { server: name }, { cause });
    });
  }
  await checkWorldsAreFree(serverPath);
}

const KEEPS_PORTS: readonly StartReason[] = ['restart', 'scheduled restart', 'crash', 'creation'];

/** A server whose port somebody else has runs on another one, and its players have to know that. */
export async function takePorts({ serverId, record, notes, reason }: Run): Promise<void> {
  // It may have ended a moment ago, and hold them still.
  if (!KEEPS_PORTS.includes(reason)) releaseListenPort(serverId);
  const moved = await claimListenPort(record);
  if (!moved) return;
  notes.push({ code: 'portMoved', values: { server: record.name, taken: moved.from, port: moved.to } });
}

/** Tells the player what a start does at this moment. */
export function tellStage(serverId: string, phrase: Stage): void {
  const status = wordStage(phrase);
  addLogLineToCache(serverId, status, phrase);
  sendToRenderer(IPC_CHANNELS.SERVER_STATUS_UPDATE, { serverId, status, phrase });
}

/** These run what lies in the folder: the user has chosen its Java in the wizard, or it ran a moment ago. */
const KEEPS_JAVA: readonly StartReason[] = ['creation', 'crash'];

/** The program in the folder is still the one that ran last, and so it needs the same Java. */
function runAsBefore(run: Run): void {
  const { playedVersion, playedJavaPath } = run.record;
  if (!playedVersion || !playedJavaPath || playedVersion === run.record.version) return;
  run.server = { ...run.record, version: playedVersion, javaPath: playedJavaPath };
}

/** The Java to run on, which may have to be found or fetched anew. */
export const findJava = (run: Run, signal: AbortSignal): Promise<void> =>
  provideJava(run, signal, (stage) => tellStage(run.serverId, stage));

async function provideJava(run: Run, signal: AbortSignal, onStage?: OnStage): Promise<void> {
  if (run.reason === 'crash') runAsBefore(run);
  const { serverId, record, reason } = run;
  if (record.serverType === 'bedrock') return;
  const fitting = KEEPS_JAVA.includes(reason) ? undefined : await abortable(javasFor(record), signal);
  const [oldest] = fitting ?? [];
  const javaPath = run.wantsFittingJava && oldest ? `jdk-${oldest}` : (record.javaPath ?? DEFAULT_JAVA);
  const java = await checkAndFixJavaPath(javaPath, serverId, { onStage, signal, fitting });
  if (!java.ok) {
    const [, major] = /^jdk-(\d+)$/.exec(javaPath) ?? [];
    if (major) throw new FailureError('javaNotDownloaded', { server: record.name, java: major });
    throw new FailureError('javaNotFound', { path: javaPath });
  }
  run.server = { ...record, javaPath: java.javaPath };
}

/** Names the Java that the user has chosen as the reason of an early end, when it does not run this version. */
export async function blameJava(run: Run): Promise<void> {
  const { name: server, version = '', javaPath = DEFAULT_JAVA } = run.record;
  const fitting = await javasFor(run.record);
  const java = (await probeJava(javaPath).catch(() => undefined))?.majorVersion;
  const needed = fitting?.[0];
  if (!java || !needed || fitting.includes(java)) return;
  run.failure = new FailureError('javaDoesNotFit', { server, version, java, needed });
}

/** Bedrock players come in through Geyser, and without Floodgate only those who own the Java Edition too. */
export async function addFloodgate(run: Run): Promise<void> {
  if (!needsFloodgate(run.record)) return;
  run.server = { ...run.record, ...withFloodgate(run.record) };
  await updateServerInList(run.serverId, withFloodgate);
}

/** Jar, mods, plugins and settings. What is missing does not keep the server from starting. */
export async function bringFolderInLine(run: Run, signal: AbortSignal): Promise<void> {
  const { service, record } = run;
  if (!service) return;
  const { failures, missing } = await run.askOutside((outsideMs) =>
    syncFolder(service, record, { signal, outsideMs }),
  );
  run.missingMods = missing.filter(({ kind }) => kind === 'mod').map(({ name }) => name);
  trackFailedUpdates(record, failures);
  run.notes.push(...whatIsNotInLine(record.name, { failures, missing }));
  if (failures.some(({ step }) => step === 'serverJar')) runAsBefore(run);
}

/** A world that is loaded without one of its mods loses the blocks and items of that mod for good. */
export function checkMods({ record, missingMods, acceptsMissingMods }: Run): void {
  if (missingMods.length === 0 || acceptsMissingMods) return;
  throw new FailureError('requiredModsMissing', { server: record.name, mods: missingMods.join(', ') });
}

/** The user may save other settings while the game runs. Others are told of those with which it was started. */
export async function noteGame({ serverId, record }: Run): Promise<void> {
  const text = await readServerProperties(record.serverPath ?? '');
  // The start itself may have added mods to the list.
  const { required_mods } = (await getServerRecord(serverId)) ?? record;
  noteRunningGame({ ...record, required_mods }, parseServerPropertiesRobust(text).properties);
}

const startBody = (record: StoredServer): StartServerBody => ({
  javaPath: record.javaPath ?? DEFAULT_JAVA,
  ramMB: record.ram,
  noNogui: record.enableNogui === false,
  extraJvmArgs: record.jvmArgs ?? [],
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
  const started = await run.askOutside((outsideMs) =>
    startMcServerWithSecurity(service, startBody(record), {
      ...securityContext(run, signal),
      outsideMs,
      onRuntimeResolved: (javaPath) =>
        updateServerInList(serverId, { javaPath }).catch((error) =>
          console.error('[startExistingServer] Could not save updated Java path:', error),
        ),
    }),
  );
  run.pid = started.pid;
}

/** Throws if the next start of a server would lack a Java or the user's agreement. */
export async function checkRestart({ service }: Run, next: Run, signal: AbortSignal): Promise<void> {
  next.server = await findServer(next.serverId);
  if (!service || next.server.serverType === 'bedrock') return;
  await provideJava(next, signal);
  await agreeToRestart(service, startBody(next.record), securityContext(next, signal));
}

/** "1.21.6 Release Candidate 1" is no id of a version. */
const isVersionId = (said: string): boolean => /^[\w.-]+$/.test(said);

/**
 * The game version for the record of a server whose game has named one at its start. The game decides where a loader runs
 * it: modpacks bring their own version, and users put another one into the folder. Elsewhere the record decides which
 * program the next start fetches.
 */
export const versionPlayed = (
  { serverType, version }: Pick<StoredServer, 'serverType' | 'version'>,
  said = '',
): string | undefined => (isVersionId(said) && loaderAmong(serverType) ? said : version);

/** Players join with the version that runs: the one in the record could perhaps not be fetched. */
export async function noteVersion(run: Run): Promise<void> {
  const { serverId, service, record } = run;
  const said = (service && (await askForGame(service)))?.gameVersion ?? '';
  if (said === record.version || !isVersionId(said)) return;
  run.server = { ...record, version: said };
  setCachedServerStatus({ serverId, version: said });
  if (versionPlayed(record, said) !== said) return;
  // The user may have chosen another one since the start.
  await updateServerInList(serverId, (now) => (now.version === record.version ? { version: said } : {}));
}

/** For starts that find the same program in the folder, whatever the user chooses until then. */
export async function noteWhatRan({ serverId, record }: Run): Promise<void> {
  await updateServerInList(serverId, { playedVersion: record.version, playedJavaPath: record.javaPath });
}

export async function greet({ serverId }: Run, signal: AbortSignal): Promise<void> {
  await abortableSleep(GREETING_MS, signal);
  await sendCommand(serverId, '/say VezorIvarive Setup Complete');
}
