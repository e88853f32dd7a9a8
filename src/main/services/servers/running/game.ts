import { abortable, isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { endGameIn } from '#node/game-process';
import { isStartupCompleteLine } from '#shared/rules/startup-line';
import {
  askService,
  type McServerConnection,
  McServerHttpError,
  relayConsoleWs,
  stopMcServerForDir,
} from '../control-service';
import { addLogLineToCache, getOnlinePlayersForServer } from '../live';
import type { Run } from './run';

/** A service that lives answers at once; one that hangs is ended by those who watch over it. */
const ANSWER_MS = 5000;

/** What the service says of its game; nothing when it does not answer. */
export const askForGame = (service: McServerConnection) =>
  askService(service, 'GET /status', { signal: AbortSignal.timeout(ANSWER_MS) }).catch(() => undefined);

interface GameEvents {
  /** The game lets players in. */
  readonly ready: () => void;
  /** The game is gone; with it, perhaps, the service that could have told. `cause` is missing when it ended in order. */
  readonly ended: (cause?: FailureError) => void;
}

/** Why a game has ended that nobody here wanted to end. */
function causeOf({ record, wasOnline }: Run, exitCode: number | null | undefined): FailureError | undefined {
  const server = record.name;
  if (!wasOnline) return new FailureError('serverEndedEarly', { server });
  if (exitCode === 0) return undefined; // somebody in the game has stopped it
  return exitCode
    ? new FailureError('serverCrashed', { server, exitCode })
    : new FailureError('serverKilled', { server });
}

/** Listens to the game of a run, from its first line to its last. */
export function listenToGame(run: Run, events: GameEvents): void {
  const { serverId, service } = run;
  if (!service) return;
  const ended = (exitCode?: number | null) => {
    run.hasGameEnded = true;
    events.ended(causeOf(run, exitCode));
  };
  const isReady = (line: string) =>
    // A mod may have taken the words out of the game's mouth; who plays on it has been let in.
    isStartupCompleteLine(line) || getOnlinePlayersForServer(serverId).length > 0;

  const listen = () => {
    let isClosed = false;
    const close = relayConsoleWs(service, {
      serverId,
      onLine: (line, phrase) => {
        addLogLineToCache(serverId, line, phrase);
        if (!run.wasOnline && isReady(line)) events.ready();
      },
      onStatus: (status, exitCode) => {
        if (status === 'offline') ended(exitCode);
      },
      onOpen: async () => {
        // It may have ended before anybody listened.
        if ((await askForGame(service))?.running === false) ended();
      },
      onClose: async () => {
        if (isClosed || run.hasGameEnded) return;
        if ((await askForGame(service))?.running) listen();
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

/** Has the service end its game. Returns false when it cannot, because it is gone itself. */
async function stopThroughService(run: Run, force: boolean, signal: AbortSignal): Promise<boolean> {
  const { service } = run;
  if (!service) return false;
  try {
    await askService(service, 'POST /stop', { body: { force }, signal });
    return true;
  } catch (error) {
    if (error instanceof McServerHttpError && error.status === 409) return true; // it ended by itself
    if (!run.forceSignal.aborted) {
      console.error(`[End, ${run.name}] The service did not stop its game:`, messageOf(error));
    }
    return false;
  }
}

async function saveAndEnd(run: Run, folder: string): Promise<void> {
  if (run.isLaunched) {
    if (await stopThroughService(run, false, run.forceSignal)) return;
  } else if (run.isStopWanted) {
    await stopMcServerForDir(folder); // what is still being launched ends with the service
  }
  if (!run.forceSignal.aborted) await endGameIn(folder); // nobody can reach its console any more
}

async function kill(run: Run, folder: string): Promise<void> {
  const isKilled = await stopThroughService(run, true, AbortSignal.timeout(ANSWER_MS));
  if (!isKilled) await endGameIn(folder, { graceMs: 0 });
}

/** Ends the game of a run, unless it is gone already. It saves first, until somebody forces it. */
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
