import type { ChildProcess } from 'node:child_process';
import { abortable, timeLimit } from '#node/cancellation';
import { networkSignals, withoutBudget } from '#node/connection';
import { FailureError } from '#node/failure';
import { findJavaProcess } from '#node/game-process';
import { endGroup } from '#node/processes';
import { withoutWaitingForNetwork } from '#node/retry';
import { SerialQueue } from '#node/serial-queue';
import type { GameStatus } from '#shared/types/control/console';
import type { ManagedJavaUpdateResult, StartedServer, StartServerBody } from '#shared/types/control/game';
import { touchActivity } from '../activity';
import { config } from '../configuration';
import { broadcastEvent, clearBuffer } from '../console';
import { logError } from '../log';
import { Refusal } from '../refusal';
import { lockFolder } from './folder-lock';
import { checkProgram, GameProcess } from './game-process';
import { javaRuntimes, notifyWatchers } from './hooks';
import { isHostGone } from './host';
import { checkLaunch, hasBedrockProgram, type LaunchPlan, planLaunch } from './launch';
import { endLeftoverGame } from './leftover';
import { JavaSecurityAdvisoryError } from './protection';
import { hasServerFiles, readStateFile, writeStateFile } from './state-file';

const lifecycle = new SerialQueue();
let game: GameProcess | undefined;
/** Resolves when the last game's processes have ended, and its end is reported and recorded. */
let lastEnd: Promise<void> = Promise.resolve();
let isShuttingDown = false;

/** Serialises starts, stops, restarts and all work that replaces the server's files. */
export const serializeLifecycle = <Value>(task: () => Value | Promise<Value>): Promise<Value> =>
  lifecycle.run(task);

/** False as soon as the game is killed. */
export const isServerRunning = (): boolean => game?.isKilled === false;

let failedScript = false;

/** Whether the last start script ended without running a game. */
export const hasScriptFailed = (): true | undefined => failedScript || undefined;

/** Whether a start script runs the game in the background, where it takes no commands. */
export const isGameInBackground = (): boolean => game?.isInBackground === true;

/** The launched process. When that is a shell, `findGamePid` finds the game itself. */
export const getServerProcess = (): ChildProcess | undefined => game?.child;

/** The process to measure: the Java process that a start script has started, or the game itself. */
export async function findGamePid(): Promise<number | undefined> {
  const pid = game?.child.pid;
  const isShell = game?.command === 'bash' && process.platform !== 'win32';
  return (pid && isShell && (await findJavaProcess(pid))) || pid;
}

/** Writes one command to the game's console. Throws when no game runs or the game takes no commands. */
export function sendServerCommand(command: string): void {
  const line = command.trim().replace(/^\//, '');
  if (/[\r\n]/.test(line)) throw new Refusal(400, 'A command is a single line');
  if (isGameInBackground()) throw new FailureError('gameInBackground');
  if (!game?.write(line)) throw new Refusal(409, 'Server is not running');
}

/**
 * Launches the server of this folder. Call this inside `serializeLifecycle`. Other services wait until the launch is
 * over. After a failed start, all console subscribers receive the status "offline".
 */
export async function startGameServer(body: StartServerBody): Promise<StartedServer> {
  await lastEnd;
  const release = await lockFolder(config().serverDir);
  try {
    clearBuffer();
    await endLeftoverGame();
    await writeStateFile({ status: 'starting' });
    broadcastEvent({ type: 'server_status', status: 'starting' });
    return await launch(body);
  } finally {
    await release();
  }
}

const launchOptions = (body: StartServerBody, javaPath: string) => ({
  serverDir: config().serverDir,
  dataDir: config().dataDir,
  javaPath,
  ramMB: body.ramMB ?? 4096,
  extraJvmArgs: Array.isArray(body.extraJvmArgs) ? body.extraJvmArgs : [],
  noNogui: body.noNogui === true,
  allowUnprotectedJava: body.allowUnprotectedJava === true,
});

/** Throws a `JavaSecurityAdvisoryError` when a start with these options needs the user's agreement. */
export const checkStart = async (body: StartServerBody): Promise<void> =>
  checkLaunch(launchOptions(body, await chooseJava(body)));

async function launch(body: StartServerBody): Promise<StartedServer> {
  const { serverDir } = config();
  let managedJavaUpdate: ManagedJavaUpdateResult | undefined;
  const plan = (javaPath: string) => planLaunch(launchOptions(body, javaPath));
  try {
    const chosen = await chooseJava(body);
    const update = hasBedrockProgram(serverDir) ? undefined : updateJava(chosen);
    managedJavaUpdate = await abortable(update ?? Promise.resolve(undefined), networkTimeSignal()).catch(
      () => undefined, // the update continues beside the game and serves the next start
    );
    const planned = await plan(managedJavaUpdate?.javaPath ?? chosen).catch(async (error) => {
      const isUnprotected =
        error instanceof JavaSecurityAdvisoryError && error.reason === 'verification-failed';
      if (!isUnprotected || managedJavaUpdate || !update) throw error;
      managedJavaUpdate = await update; // the start waits, because the newest runtime may be protected
      return plan(managedJavaUpdate?.javaPath ?? chosen);
    });
    const { pid } = await run(planned);
    return { pid, javaSecurityStatus: planned.javaSecurityStatus, managedJavaUpdate };
  } catch (error) {
    if (error instanceof JavaSecurityAdvisoryError) error.managedJavaUpdate = managedJavaUpdate;
    await recordState('offline');
    broadcastEvent({ type: 'server_status', status: 'offline' });
    throw error;
  }
}

/** Aborted when the start's time for downloads is over. */
const networkTimeSignal = () => AbortSignal.any([...networkSignals()]);

/** Never throws. */
const updateJava = (javaPath: string) =>
  withoutBudget(() => withoutWaitingForNetwork(async () => javaRuntimes()?.ensureLatest(javaPath)));

async function chooseJava({ javaPath, javaVersion }: StartServerBody): Promise<string> {
  const major = javaPath ? Number.NaN : Number(javaVersion);
  const installed = major > 0 ? await javaRuntimes()?.findInstalledJava(major) : undefined;
  return javaPath || installed || config().javaPath;
}

function checkHostIsAlive(): void {
  if (isShuttingDown) throw new Error('The service is shutting down');
  if (isHostGone()) throw new Error('The host has ended, so no game is launched');
}

/** Resolves once the game runs and all subscribers know. */
async function run(plan: LaunchPlan): Promise<ChildProcess> {
  const { serverDir } = config();
  await checkProgram(plan.command, serverDir);
  checkHostIsAlive();
  const started = await GameProcess.launch(plan, serverDir);
  const { child } = started;
  try {
    // Written before the game runs, so that other services find it even if this service dies now.
    await writeStateFile({ status: 'online', pid: child.pid });
    checkHostIsAlive();
  } catch (error) {
    await endGroup(child, { graceMs: 0 });
    throw error;
  }
  started.run();
  game = started;
  failedScript = false;
  lastEnd = finish(started);
  notifyWatchers((watcher) => watcher.gameStarted({ pid: child.pid, command: plan.command }));
  broadcastEvent({ type: 'server_status', status: 'online' });
  return child;
}

async function finish(ended: GameProcess): Promise<void> {
  const exitCode = await ended.closed;
  if (game === ended) game = undefined;
  notifyWatchers((watcher) => watcher.gameEnded());
  failedScript = ended.hasOnlyRunScript;
  const reason = failedScript ? 'script_failed' : undefined;
  broadcastEvent({ type: 'server_status', status: 'offline', exitCode, reason });
  touchActivity();
  await abortable(recordEnd(ended), timeLimit(2 * FOLDER_MS)).catch(() => {});
  await ended.gone;
}

/** How long a folder may take to respond, such as one on a disconnected network drive. */
const FOLDER_MS = 5000;

/** Records the state. A failure, as on a full disk, is only logged: the game can still run, stop and end. */
async function recordState(status: GameStatus, of?: GameProcess): Promise<void> {
  const written = writeStateFile({ status, pid: of?.child.pid ?? null });
  await abortable(written, timeLimit(FOLDER_MS)).catch((error) =>
    logError('[mc_server] The state of the server cannot be written:', error),
  );
}

/** Another service may have ended this game to start its own, and that game's state must stay. */
async function recordEnd(ended: GameProcess): Promise<void> {
  if (!(await hasServerFiles())) return; // the lock is a file too
  const release = await lockFolder(config().serverDir).catch(() => undefined);
  const noted = (await readStateFile())?.pid;
  if (!noted || noted === ended.child.pid) await recordState('offline');
  await release?.();
}

/** Asks the game to save and end, and resolves when it has ended. With `force`, kills the game and does not wait. */
export async function stopGameServer(force = false): Promise<void> {
  if (!game) return;
  const noted = recordState('stopping', game);
  broadcastEvent({ type: 'server_status', status: 'stopping' });
  await stopServerAndWait(force);
  await noted;
}

/** Like `stopGameServer`, but without reporting the status "stopping". */
export async function stopServerAndWait(force = false): Promise<void> {
  if (force) return game?.kill();
  await game?.stop();
  await lastEnd;
}

/** Prevents further starts, and lets a running game save and end. */
export async function shutdownCleanup(): Promise<void> {
  isShuttingDown = true;
  if (isServerRunning()) await stopGameServer();
  else await lastEnd;
}

/** Reports a game whose service ended before it could record the game's end. */
export async function reportOrphanedState(): Promise<void> {
  const state = await readStateFile();
  if (!state || state.status === 'offline') return;
  console.log(`[mc_server] Detected orphaned state from previous run: ${state.status} (pid=${state.pid})`);
  broadcastEvent({ type: 'server_status', status: 'offline', reason: 'crash_recovery' });
}
