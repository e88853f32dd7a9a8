import type { ChildProcess } from 'node:child_process';
import { findJava } from '#node/game-process';
import { withoutWaitingForNetwork } from '#node/retry';
import { SerialQueue } from '#node/serial-queue';
import { touchActivity } from '../activity';
import { config } from '../configuration';
import { broadcastEvent, clearBuffer, type ServerStatus } from '../console';
import { logError } from '../log';
import { Refusal } from '../refusal';
import { lockFolder } from './folder-lock';
import { GameProcess } from './game-process';
import { javaRuntimes, type ManagedJavaUpdateResult, tellWatchers } from './hooks';
import { isBedrockServer, planLaunch } from './launch';
import { endLeftoverGame } from './leftover';
import { JavaSecurityAdvisoryError, type JavaSecurityStatus } from './protection';
import { readStateFile, writeStateFile } from './state-file';

/** What a start may say about itself. */
export interface StartServerBody {
  /** In MiB: 4096 when nothing is said. */
  readonly ramMB?: number;
  readonly extraJvmArgs?: readonly string[];
  /** Leaves the game its own window. */
  readonly noNogui?: boolean;
  /** A major version, for when no path is given. */
  readonly javaVersion?: number | string;
  readonly javaPath?: string;
  /** The user has agreed to a start whose protection cannot be verified. */
  readonly allowUnprotectedJava?: boolean;
}

export interface StartedServer {
  /** Of what was launched, which may be the shell of a start script. */
  readonly pid: number | undefined;
  readonly javaSecurityStatus?: JavaSecurityStatus;
  readonly managedJavaUpdate?: ManagedJavaUpdateResult;
}

const lifecycle = new SerialQueue();
let game: GameProcess | undefined;
/** The last game's processes are gone, and its end is told and noted. */
let lastEnd: Promise<void> = Promise.resolve();
let isShuttingDown = false;

/** Starts, stops, restarts and whatever replaces the server's files run one after another. */
export const serializeLifecycle = <Value>(task: () => Value | Promise<Value>): Promise<Value> =>
  lifecycle.run(task);

/** False as soon as the game was killed. */
export const isServerRunning = (): boolean => game?.isKilled === false;

/** What was launched. `findGamePid` looks for the game itself where that is a shell. */
export const getServerProcess = (): ChildProcess | undefined => game?.child;

/** The process to measure: below a start script, the Java that it runs. */
export async function findGamePid(): Promise<number | undefined> {
  const { pid, spawnfile } = game?.child ?? {};
  const isShell = spawnfile === 'bash' && process.platform !== 'win32';
  return (pid && isShell && (await findJava(pid))) || pid;
}

/** Writes one command to the game's console. Fails while no game runs. */
export function sendServerCommand(command: string): void {
  const line = command.trim().replace(/^\//, '');
  if (/[\r\n]/.test(line)) throw new Refusal(400, 'A command is a single line');
  if (!game?.write(line)) throw new Refusal(409, 'Server is not running');
}

/**
 * Launches the server of this folder. Callers come through `serializeLifecycle`, and other services wait meanwhile.
 * A start that fails is told as "offline" to everybody who follows the console.
 */
export async function startGameServer(body: StartServerBody): Promise<StartedServer> {
  await lastEnd;
  const release = await lockFolder(config().serverDir);
  try {
    clearBuffer();
    await endLeftoverGame();
    await writeStateFile('starting');
    broadcastEvent({ type: 'server_status', status: 'starting' });
    return await launch(body);
  } finally {
    await release();
  }
}

async function launch(body: StartServerBody): Promise<StartedServer> {
  const { serverDir } = config();
  let managedJavaUpdate: ManagedJavaUpdateResult | undefined;
  try {
    const chosen = await chooseJava(body);
    if (!isBedrockServer(serverDir)) {
      managedJavaUpdate = await withoutWaitingForNetwork(async () => javaRuntimes()?.ensureLatest(chosen));
    }
    const plan = await planLaunch({
      serverDir,
      javaPath: managedJavaUpdate?.javaPath ?? chosen,
      ramMB: body.ramMB ?? 4096,
      extraJvmArgs: Array.isArray(body.extraJvmArgs) ? body.extraJvmArgs : [],
      noNogui: body.noNogui === true,
      allowUnprotectedJava: body.allowUnprotectedJava === true,
    });
    if (isShuttingDown) throw new Error('The service is shutting down');
    const { pid } = await run(new GameProcess(plan, serverDir));
    return { pid, javaSecurityStatus: plan.javaSecurityStatus, managedJavaUpdate };
  } catch (error) {
    if (error instanceof JavaSecurityAdvisoryError) error.managedJavaUpdate = managedJavaUpdate;
    await note('offline');
    broadcastEvent({ type: 'server_status', status: 'offline' });
    throw error;
  }
}

async function chooseJava({ javaPath, javaVersion }: StartServerBody): Promise<string> {
  const major = javaPath ? Number.NaN : Number(javaVersion);
  const installed = major > 0 ? await javaRuntimes()?.findInstalledJava(major) : undefined;
  return javaPath || installed || config().javaPath;
}

/** Answers once the game runs and everybody knows. */
async function run(started: GameProcess): Promise<ChildProcess> {
  game = started;
  try {
    await started.launched;
  } catch (error) {
    game = undefined;
    throw error;
  }
  const announced = announce(started);
  lastEnd = announced.then(() => finish(started));
  await announced;
  return started.child;
}

async function announce(started: GameProcess): Promise<void> {
  await note('online', started);
  tellWatchers((watcher) => watcher.gameStarted(started.child));
  broadcastEvent({ type: 'server_status', status: 'online' });
}

async function finish(ended: GameProcess): Promise<void> {
  const exitCode = await ended.closed;
  if (game === ended) game = undefined;
  tellWatchers((watcher) => watcher.gameEnded());
  broadcastEvent({ type: 'server_status', status: 'offline', exitCode });
  touchActivity();
  await noteEnd(ended);
  await ended.gone;
}

/** A state that cannot be written, as on a full disk, stands in nobody's way: the game runs, stops and ends. */
async function note(status: ServerStatus, of?: GameProcess): Promise<void> {
  await writeStateFile(status, of?.child.pid).catch((error) =>
    logError('[mc_server] The state of the server cannot be written:', error),
  );
}

/** Another service may have ended this game to start its own, whose state then stands there. */
async function noteEnd(ended: GameProcess): Promise<void> {
  const release = await lockFolder(config().serverDir).catch(() => undefined);
  const noted = (await readStateFile())?.pid;
  if (!noted || noted === ended.child.pid) await note('offline');
  await release?.();
}

/** Asks the game to save and end, and answers when it has; a forced one is killed and not waited for. */
export async function stopGameServer(force = false): Promise<void> {
  if (!game) return;
  const noted = note('stopping', game);
  broadcastEvent({ type: 'server_status', status: 'stopping' });
  await stopServerAndWait(force);
  await noted;
}

/** `stopGameServer` for who stops the game in passing: nobody is told that it is stopping. */
export async function stopServerAndWait(force = false): Promise<void> {
  if (force) return game?.kill();
  await game?.stop();
  await lastEnd;
}

/** Kills the game and forgets it. */
export function killServerProcess(): void {
  game?.kill();
  game = undefined;
}

/** Nothing starts any more, and a running game saves and ends. */
export async function shutdownCleanup(): Promise<void> {
  isShuttingDown = true;
  if (isServerRunning()) await stopGameServer();
  else await lastEnd;
}

/** Tells of a service that ended before its game was known to have ended. */
export async function reportOrphanedState(): Promise<void> {
  const state = await readStateFile();
  if (!state || state.status === 'offline') return;
  console.log(`[mc_server] Detected orphaned state from previous run: ${state.status} (pid=${state.pid})`);
  broadcastEvent({ type: 'server_status', status: 'offline', reason: 'crash_recovery' });
}
