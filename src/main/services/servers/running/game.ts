import { abortable, isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { isStillTheGame } from '#node/game-process';
import { endGroup } from '#node/processes';
import { isStartupCompleteLine } from '#shared/rules/startup-line';
import {
  type McServerConnection,
  McServerHttpError,
  mcGet,
  mcPost,
  relayConsoleWs,
  stopMcServerForDir,
} from '../control-service';
import { addLogLineToCache, getOnlinePlayersForServer } from '../live';
import type { Run } from './run';

/** A service that lives answers at once; one that hangs is ended by those who watch over it. */
const ANSWER_MS = 5000;
/** How long a game may save that can only be reached by a signal. */
const GRACE_MS = 5 * 60_000;

/** What the service says of its game; nothing when it does not answer. */
export const askForGame = async ({ url, token }: McServerConnection) =>
  (await mcGet(url, token, '/status', { signal: AbortSignal.timeout(ANSWER_MS) }).catch(() => null)) as {
    readonly running?: boolean;
    readonly pid?: number | null;
  } | null;

export interface GameEvents {
  /** The game lets players in. */
  readonly ready: () => void;
  /** The game is gone; with it, perhaps, the service that could have told. */
  readonly ended: (reason: string) => void;
}

/** Takes in what the game of a run says, from its first line to its last. */
export function followGame(run: Run, events: GameEvents): void {
  const { serverId, service } = run;
  if (!service) return;
  const ended = (reason: string) => {
    run.hasGameEnded = true;
    events.ended(reason);
  };
  const isReady = (line: string) =>
    // A mod may have taken the words out of the game's mouth; who plays on it has been let in.
    isStartupCompleteLine(line) || getOnlinePlayersForServer(serverId).length > 0;

  const follow = () => {
    let isClosed = false;
    const close = relayConsoleWs(service.url, service.token, {
      serverId,
      onLine: (line) => {
        addLogLineToCache(serverId, line);
        if (!run.wasOnline && isReady(line)) events.ready();
      },
      onStatus: (status) => {
        if (status === 'offline') ended('Server process exited before startup completed');
      },
      onOpen: async () => {
        // It may have ended before anybody listened.
        if ((await askForGame(service))?.running === false) {
          ended('Server process exited before startup completed');
        }
      },
      onClose: async () => {
        if (isClosed || run.hasGameEnded) return;
        if ((await askForGame(service))?.running) follow();
        else events.ended('Lost connection to mc_server before startup completed');
      },
    });
    run.follow(() => {
      isClosed = true;
      close();
    });
  };
  follow();
}

/** Has the service end its game. Answers false when it cannot, because it is gone itself. */
async function stopThroughService(run: Run, body: object, signal: AbortSignal): Promise<boolean> {
  const { service } = run;
  if (!service) return false;
  try {
    await mcPost(service.url, service.token, '/stop', body, { signal });
    return true;
  } catch (error) {
    if (error instanceof McServerHttpError && error.status === 409) return true; // it ended by itself
    if (!run.patience.aborted) {
      console.error(`[End, ${run.name}] The service did not stop its game:`, messageOf(error));
    }
    return false;
  }
}

/** Ends a game whose console nobody can reach any more. A signal makes it save; without patience it is forced. */
async function endProcess({ pid, server, launchedAt }: Run, graceMs: number): Promise<void> {
  if (pid === undefined || launchedAt === undefined || !server?.serverPath) return;
  const game = { pid, folder: server.serverPath, notedAt: launchedAt };
  if (await isStillTheGame(game).catch(() => false)) await endGroup(pid, { graceMs });
}

async function saveAndEnd(run: Run): Promise<void> {
  if (run.launchedAt === undefined) {
    // What is still being launched ends with the service.
    if (run.isStopWanted && run.server?.serverPath) await stopMcServerForDir(run.server.serverPath);
    return;
  }
  const isStopped = await stopThroughService(run, {}, run.patience);
  if (!isStopped && !run.patience.aborted) await endProcess(run, GRACE_MS);
}

async function kill(run: Run): Promise<void> {
  const isKilled = await stopThroughService(run, { force: true }, AbortSignal.timeout(ANSWER_MS));
  if (!isKilled) await endProcess(run, 0);
}

/** Ends the game of a run, unless it is gone already: it saves first, as long as somebody waits for that. */
export async function endGame(run: Run): Promise<void> {
  if (run.hasGameEnded) return;
  if (run.patience.aborted) return kill(run);
  try {
    await abortable(saveAndEnd(run), run.patience);
  } catch (error) {
    if (!isAbort(error)) throw error;
    await kill(run);
  }
}
