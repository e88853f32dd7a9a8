import { abortable, isAbort, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { endGameIn } from '#node/game-process';
import { isStartupCompleteLine, isStoppedByOperator, readGameVersion } from '#shared/rules/startup-line';
import {
  askService,
  type McServerConnection,
  McServerHttpError,
  relayConsoleWs,
  stopMcServerForDir,
} from '../control-service';
import { addLogLineToCache, onPlayerListUpdate } from '../live';
import type { Run } from './run';

/** A healthy service answers immediately; the service process monitor ends one that hangs. */
const ANSWER_MS = 5000;

/** The game status from the control service, or undefined if the service does not respond. */
export const getGameStatus = (service: McServerConnection) =>
  askService(service, 'GET /status', { signal: timeLimit(ANSWER_MS) }).catch(() => undefined);

interface GameEvents {
  /** The game names its version, before players can join. */
  readonly version: (version: string) => void;
  /** The server is ready for players. */
  readonly ready: () => void;
  /** The game has ended or its control service is lost. `cause` is undefined after a normal end. */
  readonly ended: (cause?: FailureError) => void;
}

/** Why a game ended without a request to stop; undefined if a player stopped it. */
function causeOf(
  { record, wasOnline }: Run,
  exitCode: number | null | undefined,
  hasScriptFailed: boolean | undefined,
): FailureError | undefined {
  const server = record.name;
  if (!wasOnline && hasScriptFailed) return new FailureError('startScriptFailed', { server });
  if (!wasOnline) return new FailureError('serverEndedEarly', { server });
  if (exitCode === 0) return undefined; // stopped by a command in the game
  return exitCode
    ? new FailureError('serverCrashed', { server, exitCode })
    : new FailureError('serverKilled', { server });
}

/** Shows what the control service reports while it prepares a folder. The returned function ends this. */
export function showPreparation(service: McServerConnection, serverId: string): () => void {
  const begun = Date.now();
  return relayConsoleWs(service, {
    serverId,
    onLine: (line, phrase, timestamp) => {
      // The service may still have the console of an earlier game.
      if (timestamp >= begun) addLogLineToCache(serverId, line, phrase);
    },
  });
}

/** Forwards the console of a run's game, and reports when the game is ready and when it has ended. */
export function followGame(run: Run, events: GameEvents): void {
  const { serverId, service } = run;
  if (!service) return;
  const ended = (exitCode?: number | null, hasScriptFailed?: boolean) => {
    run.hasGameEnded = true;
    events.ended(causeOf(run, exitCode, hasScriptFailed));
  };
  const ready = () => {
    if (!run.wasOnline) events.ready();
  };

  let lastLineAt = 0;
  const listen = () => {
    let isClosed = false;
    let knownUntil = lastLineAt; // a new stream begins with the earlier lines, followed by the players
    const close = relayConsoleWs(service, {
      serverId,
      onLine: (line, phrase, timestamp) => {
        if (timestamp <= knownUntil) return;
        lastLineAt = timestamp;
        addLogLineToCache(serverId, line, phrase);
        if (isStoppedByOperator(line)) run.isStoppedInGame = true;
        const version = readGameVersion(line);
        if (version) events.version(version);
        if (isStartupCompleteLine(line)) ready();
      },
      onPlayers: (players) => {
        knownUntil = 0;
        onPlayerListUpdate(serverId, players);
        if (players.length > 0) ready(); // some mods suppress the line that reports a complete start
      },
      onStatus: (status, exitCode, reason) => {
        if (status === 'offline') ended(exitCode, reason === 'script_failed');
      },
      onOpen: async () => {
        // The game may have ended before this connection was open.
        const game = await getGameStatus(service);
        if (game?.running === false) ended(undefined, game.hasScriptFailed);
      },
      onClose: async () => {
        if (isClosed || run.hasGameEnded) return;
        if ((await getGameStatus(service))?.running) listen();
        else events.ended(new FailureError('controlServiceLost', { server: run.record.name }));
      },
    });
    run.onEnd(() => {
      isClosed = true;
      close();
    });
  };
  listen();
}

/** Stops the game through its control service. Returns false if the service does not respond. */
async function stopThroughService(run: Run, force: boolean, signal: AbortSignal): Promise<boolean> {
  const { service } = run;
  if (!service) return false;
  try {
    await askService(service, 'POST /stop', { body: { force }, signal });
    return true;
  } catch (error) {
    if (error instanceof McServerHttpError && error.status === 409) return true; // the game had already ended
    if (!run.forceSignal.aborted) {
      console.error(`[Stop, ${run.name}] The service did not stop its game:`, messageOf(error));
    }
    return false;
  }
}

async function saveAndEnd(run: Run, folder: string): Promise<void> {
  if (run.isLaunched) {
    if (await stopThroughService(run, false, run.forceSignal)) return;
  } else if (run.isStopWanted) {
    await stopMcServerForDir(folder); // a game that is still launching ends with its service
  }
  if (!run.forceSignal.aborted) await endGameIn(folder); // the service is gone, so the game has to be stopped by a signal
}

async function kill(run: Run, folder: string): Promise<void> {
  const isKilled = await stopThroughService(run, true, timeLimit(ANSWER_MS));
  if (!isKilled) await endGameIn(folder, { graceMs: 0 });
}

/** Stops the game of a run. The game saves first, unless the user forces the stop. */
export async function endGame(run: Run): Promise<void> {
  const folder = run.server?.serverPath;
  if (run.hasGameEnded || !folder) return;
  if (run.forceSignal.aborted) return kill(run, folder);
  try {
    await abortable(saveAndEnd(run, folder), run.forceSignal);
  } catch (error) {
    if (!isAbort(error)) throw error;
    await kill(run, folder);
  }
}
