import { isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { walk } from '#node/steps';
import type { StartResult } from '#shared/types/contract/servers/running';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { sendToRenderer } from '../../app/broadcast';
import { safeUpdateTrayMenu } from '../../app/tray';
import { getServerRecord, updateServerInList } from '../list';
import { activeProcesses, setCachedServerStatus } from '../live';
import { endSteps } from './ending';
import { endGame, followGame } from './game';
import { Run } from './run';
import { fileStartFailure, StartFailure } from './start-failure';
import { findServer, onlineSteps, startSteps } from './starting';
import {
  admitCrashRestart,
  isGoingUp,
  nextState,
  type ServerEvent,
  type ServerState,
  STATUS_OF,
} from './states';

const RECOVERY_PAUSE_MS = 3000;

export interface StopOptions {
  /** Answers when nothing is left of the run, and not as soon as its game has ended. */
  readonly waitForFullState?: boolean;
  /** Ends the game at once, without a chance to save. */
  readonly force?: boolean;
}

/** Starts and ends one server. Everybody who wants something of it comes through here, one run after another. */
export class ServerRunner {
  #state: ServerState = 'offline';
  /** The latest that has begun. */
  #run: Run;
  /** Asked for, and waiting until nothing is left of the one before. */
  #next: Run | undefined;
  #crashRestarts: readonly number[] = [];
  #recovery: NodeJS.Timeout | undefined;

  constructor(readonly serverId: string) {
    this.#run = new Run(serverId, 0);
  }

  get state(): ServerState {
    return this.#state;
  }

  /** Shares a start that is under way. A server that is not on the list yet comes with its record. */
  start(server?: StoredServer): Promise<StartResult> {
    if (application.isQuiting) {
      return Promise.resolve({ success: false, error: `${application.name} is closing` });
    }
    if (this.#state === 'online') return Promise.resolve({ success: true });
    if (isGoingUp(this.#state)) return this.#run.started;
    this.#next ??= new Run(this.serverId, this.#run.number + 1);
    this.#next.server ??= server;
    const { started } = this.#next;
    this.#enter('start', this.#run);
    return started;
  }

  async stop({ waitForFullState = false, force = false }: StopOptions = {}): Promise<PlainResult> {
    if (this.#state === 'offline') return { success: false, error: `No active server for ${this.serverId}` };
    const run = this.#run;
    run.isStopWanted = true;
    if (force) run.losePatience();
    this.#next?.answer({ success: false, error: 'Start cancelled' });
    this.#next = undefined;
    this.#enter('stop', run);
    const result = await run.gameEnd.then(
      (): PlainResult => ({ success: true }),
      (error): PlainResult => ({ success: false, error: `Shutdown failed: ${messageOf(error)}` }),
    );
    if (waitForFullState) await run.end;
    return result;
  }

  /** Only a server that is up has to go down first. Its game saves. */
  restart(): Promise<StartResult> {
    if (this.#state === 'online') void this.stop();
    return this.start();
  }

  /** Ends what an earlier run of the application has left running. A start waits for that as for any other end. */
  endLeftover(server: StoredServer): void {
    if (this.#state !== 'offline' || server.pid === undefined) return;
    const run = new Run(this.serverId, this.#run.number + 1);
    run.server = server;
    run.pid = server.pid;
    run.launchedAt = server.lastActive ?? 0;
    run.isStopWanted = true;
    this.#run = run;
    this.#enter('found', run);
  }

  /** Takes an event in. Answers false when it comes too late, or from a run that is over, and changes nothing. */
  #enter(event: ServerEvent, from: Run): boolean {
    const before = this.#state;
    const state = from === this.#run ? nextState(before, event) : undefined;
    if (!state) return false;
    this.#state = state;
    clearTimeout(this.#recovery);
    if (state === 'preparing') this.#begin();
    if (state === 'ending' && before !== 'restarting') this.#finish(from);
    if (state === 'recovering') this.#recovery = setTimeout(() => this.#recover(), RECOVERY_PAUSE_MS);
    this.#tell();
    return true;
  }

  /** Nobody is told of a server that is not on the list. */
  #tell(): void {
    if (!this.#run.server) return;
    const { serverId } = this;
    const status = STATUS_OF[this.#state];
    setCachedServerStatus({ serverId, status });
    sendToRenderer(IPC_CHANNELS.SERVER_STATUS_UPDATE, { serverId, status });
    safeUpdateTrayMenu();
  }

  #begin(): void {
    const run = this.#next ?? new Run(this.serverId, this.#run.number + 1);
    this.#next = undefined;
    this.#run = run;
    run.launch = this.#goUp(run);
  }

  async #goUp(run: Run): Promise<void> {
    const { serverId } = this;
    try {
      const server = run.server ?? (await findServer(serverId));
      run.server = server;
      this.#tell();
      await walk(`Start, ${run.name}`, startSteps(run, server), { on: run, signal: run.signal });
    } catch (error) {
      run.failure = error;
      this.#enter('ended', run);
      return;
    }
    if (!this.#enter('launched', run)) return;
    activeProcesses.add(serverId);
    followGame(run, {
      ready: () => this.#goOnline(run),
      ended: (reason) => {
        if (this.#enter('ended', run)) run.failure = new Error(reason);
      },
    });
    if (run.isFound) this.#goOnline(run);
    await updateServerInList(serverId, { pid: run.pid }).catch((error) =>
      console.error(`[startExistingServer] Failed to persist pid ${run.pid} for ${serverId}:`, error),
    );
  }

  #goOnline(run: Run): void {
    if (!this.#enter('ready', run)) return;
    run.wasOnline = true;
    run.answer({ success: true });
    void walk(`Start, ${run.name}`, onlineSteps(run), { on: run, signal: run.signal }).catch(() => {});
  }

  #finish(run: Run): void {
    run.giveUp();
    run.gameEnd = run.launch.then(() => endGame(run));
    run.end = run.gameEnd
      .catch((error) => console.error(`[End, ${run.name}] The game does not end:`, error))
      .then(() => walk(`End, ${run.name}`, endSteps(run), { on: run }))
      .then(() => this.#comesBack(run))
      .then((comesBack) => {
        this.#enter(comesBack ? 'crashed' : 'tidied', run);
        run.answer(this.#refusal(run));
      });
  }

  #refusal({ failure, isStopWanted }: Run): StartResult {
    const { serverId } = this;
    if (failure instanceof StartFailure) {
      const error = failure.message + failure.advice;
      return { success: false, error, correlationId: fileStartFailure(serverId, failure) };
    }
    if (isAbort(failure) || (isStopWanted && !failure)) return { success: false, error: 'Start cancelled' };
    return { success: false, error: messageOf(failure) };
  }

  /** Whether a server that has crashed is to be started again. */
  async #comesBack(run: Run): Promise<boolean> {
    if (!run.wasOnline) return false;
    const server = await getServerRecord(this.serverId).catch(() => undefined);
    if (run.isStopWanted || application.isQuiting || !server?.autoRestartOnCrash) return false;
    const restarts = admitCrashRestart(this.#crashRestarts, Date.now());
    if (!restarts) {
      console.error(
        `[AutoRestart] Server ${this.serverId} exceeded crash limit (5 crashes in 2m). Auto-restart cancelled.`,
      );
      return false;
    }
    this.#crashRestarts = restarts;
    console.warn(
      `[AutoRestart] Unexpected exit detected for server ${this.serverId}. Auto-restarting in 3 seconds...`,
    );
    return true;
  }

  async #recover(): Promise<void> {
    const result = await this.start();
    if (!result.success) {
      console.error(`[AutoRestart] Failed to auto-restart server ${this.serverId}:`, result.error);
    }
  }
}
