import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { gameRunningIn } from '#node/game-process';
import { type Step, walk } from '#node/steps';
import type { Failure } from '#shared/texts/failures';
import type { StartResult } from '#shared/types/contract/servers/running';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { sendToRenderer } from '../../app/broadcast';
import { safeUpdateTrayMenu } from '../../app/tray';
import { getServerRecord, updateServerInList } from '../list';
import { activeProcesses, setCachedServerStatus, warnInConsole } from '../live';
import { endGame, listenToGame } from './game';
import { hasLostListenPort, releaseListenPort } from './listen-port';
import { Run, type StartReason } from './run';
import { answerOfEnded, refusal } from './run-end';
import { checkRestart, findServer, GameIsRunning } from './starting';
import {
  admitCrashRestart,
  isGoingUp,
  nextState,
  type ServerEvent,
  type ServerState,
  STATUS_OF,
} from './states';

const RECOVERY_PAUSE_MS = 3000;
/** How long the end of the application waits for what a server does before its own. */
const LAST_TASKS_AT_QUIT_MS = 10_000;

/** What a server goes through, in its order. These steps know all families, so they are handed in. */
export interface ServerRoads {
  /** To a launched game. */
  readonly start: readonly Step<Run>[];
  /** Once players are let in. */
  readonly online: readonly Step<Run>[];
  /** While players are still there, of a server that somebody wants to end. */
  readonly beforeStop: readonly Step<Run>[];
  /** From the end of the game until the next run may begin. */
  readonly stop: readonly Step<Run>[];
}

export interface StartOptions {
  /** The record of a server that is not on the list yet. */
  readonly server?: StoredServer;
  /** Also when mods are missing, whose blocks its world then loses. */
  readonly withoutMissingMods?: boolean;
  /** On a Java that fits, in place of the chosen one. */
  readonly withFittingJava?: boolean;
  /** The answer to which copy of a shared world is to be played on: true is the one in the cloud. */
  readonly downloadBeforeStart?: boolean;
}

export interface StopOptions {
  /** Answers when nothing is left of the run, and not as soon as its game has ended. */
  readonly waitForFullState?: boolean;
  /** Ends the game at once, without a chance to save. */
  readonly force?: boolean;
  /** Leaves out what the server does before it ends. */
  readonly withoutTasks?: boolean;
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

  constructor(
    readonly serverId: string,
    private readonly roads: ServerRoads,
  ) {
    this.#run = new Run(serverId, 0, 'by hand');
  }

  get state(): ServerState {
    return this.#state;
  }

  /** Shares a start that is under way. */
  start(
    reason: StartReason,
    { server, withoutMissingMods, withFittingJava, downloadBeforeStart }: StartOptions = {},
  ): Promise<StartResult> {
    if (application.isQuiting) {
      return Promise.resolve(refusal(new FailureError('appClosing', { app: application.name })));
    }
    if (this.#state === 'online') return Promise.resolve({ success: true });
    if (isGoingUp(this.#state)) return this.#run.started;
    this.#next ??= new Run(this.serverId, this.#run.number + 1, reason);
    this.#next.server ??= server;
    this.#next.acceptsMissingMods ||= withoutMissingMods === true;
    this.#next.wantsFittingJava ||= withFittingJava === true;
    this.#next.downloadBeforeStart ??= downloadBeforeStart;
    const { started } = this.#next;
    this.#enter('start', this.#run);
    return started;
  }

  async stop({
    waitForFullState = false,
    force = false,
    withoutTasks = false,
  }: StopOptions = {}): Promise<PlainResult> {
    const { serverId } = this;
    if (this.#state === 'offline') return refusal(new FailureError('serverNotActive', { serverId }));
    const run = this.#run;
    run.isStopWanted = true;
    run.endsWithoutTasks ||= withoutTasks;
    if (force) run.forceEnd();
    if (application.isQuiting) setTimeout(() => run.leaveLastTasks(), LAST_TASKS_AT_QUIT_MS).unref();
    this.#next?.answer(refusal(new FailureError('startCancelled')));
    this.#next = undefined;
    this.#enter('stop', run);
    const result = await run.gameEnd.then(
      (): PlainResult => ({ success: true }),
      (error): PlainResult => refusal(new FailureError('stopFailed', { detail: messageOf(error) })),
    );
    if (waitForFullState) await run.end;
    return result;
  }

  /** Only a server that is up has to go down first. Its game saves. */
  async restart(reason: 'restart' | 'scheduled restart' = 'restart'): Promise<StartResult> {
    if (this.#state !== 'online') return this.start(reason === 'restart' ? 'by hand' : 'schedule');
    const run = this.#run;
    const next = new Run(this.serverId, run.number + 1, reason);
    const refused = await checkRestart(run, next, run.signal).then(() => undefined, refusal);
    const isCurrent = this.#run === run;
    // The user may have stopped the server meanwhile, and another restart may have begun.
    if (isCurrent && run.isStopWanted && !this.#next) return refusal(new FailureError('startCancelled'));
    if (refused && !run.isStopWanted) {
      if (next.isUnattended && refused.failure) warnInConsole(this.serverId, refused.failure);
      return refused;
    }
    if (isCurrent && this.#state === 'online') void this.stop();
    return this.start(reason);
  }

  /** Ends what an earlier run of the application has left running. A start waits for that as for any other end. */
  async endLeftover(server: StoredServer): Promise<void> {
    const isRunning = server.serverPath && (await gameRunningIn(server.serverPath));
    if (this.#state !== 'offline') return; // a start that has begun meanwhile sees to it itself
    if (!isRunning) {
      if (server.pid !== undefined) await updateServerInList(this.serverId, { pid: undefined });
      return;
    }
    const run = new Run(this.serverId, this.#run.number + 1, 'by hand');
    run.server = server;
    run.isLaunched = true;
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
    // Kept while the server is to come back: nobody may take it in between.
    if (state === 'offline') releaseListenPort(this.serverId);
    if (state === 'recovering') this.#recovery = setTimeout(() => this.#recover(), RECOVERY_PAUSE_MS);
    this.#tell();
    return true;
  }

  /** Nobody is told of a server that is not on the list. */
  #tell(): void {
    const { server } = this.#run;
    if (!server) return;
    const { serverId } = this;
    const status = STATUS_OF[this.#state];
    const version = status === 'offline' ? undefined : server.version;
    setCachedServerStatus({ serverId, status, version });
    sendToRenderer(IPC_CHANNELS.SERVER_STATUS_UPDATE, { serverId, status });
    safeUpdateTrayMenu();
  }

  #begin(): void {
    const run = this.#next ?? new Run(this.serverId, this.#run.number + 1, 'crash');
    this.#next = undefined;
    this.#run = run;
    run.launch = this.#goUp(run);
  }

  async #goUp(run: Run): Promise<void> {
    const { serverId } = this;
    let warnings: readonly Failure[] = [];
    let wasRunning = false;
    try {
      run.server ??= await findServer(serverId);
      this.#tell();
      const { reason, signal } = run;
      const told = await walk(`Start, ${run.name}`, this.roads.start, { on: run, reason, signal });
      warnings = [...run.notes, ...told];
    } catch (error) {
      wasRunning = error instanceof GameIsRunning;
      if (!wasRunning) {
        run.failure = error;
        this.#enter('ended', run);
        return;
      }
    }
    run.isLaunched = true;
    if (!this.#enter('launched', run)) return;
    for (const warning of warnings) warnInConsole(serverId, warning);
    activeProcesses.add(serverId);
    listenToGame(run, {
      ready: () => this.#goOnline(run, warnings),
      ended: (cause) => {
        run.leaveLastTasks();
        if (this.#enter('ended', run)) run.failure = cause;
      },
    });
    if (wasRunning) this.#goOnline(run, warnings);
    await updateServerInList(serverId, { pid: run.pid }).catch((error) =>
      console.error(`[startExistingServer] Failed to persist pid ${run.pid} for ${serverId}:`, error),
    );
  }

  #goOnline(run: Run, warnings: readonly Failure[]): void {
    if (!this.#enter('ready', run)) return;
    run.wasOnline = true;
    run.answer({ success: true, ...(warnings.length > 0 && { warnings }) });
    const { reason, signal } = run;
    void walk(`Start, ${run.name}`, this.roads.online, { on: run, reason, signal }).catch(() => {});
  }

  #finish(run: Run): void {
    run.cancelStart();
    run.gameEnd = run.launch.then(() => this.#beforeStop(run)).then(() => endGame(run));
    run.end = run.gameEnd
      .catch((error) => console.error(`[End, ${run.name}] The game does not end:`, error))
      .then(() => walk(`End, ${run.name}`, this.roads.stop, { on: run }))
      .then(() => this.#comesBack(run))
      .then(async (comesBack) => {
        const second = (await this.#lostPort(run)) ? this.#tryAgain(run) : undefined;
        this.#enter(comesBack ? 'crashed' : 'tidied', run);
        if (second) void second.then(run.answer);
        else run.answer(answerOfEnded(run));
      });
  }

  /** Whether another program was quicker than the game. Those who come back keep their port: players know it. */
  async #lostPort({ reason, isLaunched, wasOnline, isSecondTry }: Run): Promise<boolean> {
    const mayMove = reason === 'by hand' || reason === 'schedule' || reason === 'application';
    return mayMove && isLaunched && !wasOnline && !isSecondTry && hasLostListenPort(this.serverId);
  }

  /** Starts once more, on a free port, unless somebody has given the start up. */
  #tryAgain(run: Run): Promise<StartResult> | undefined {
    if (run.isStopWanted || application.isQuiting) return undefined;
    const { acceptsMissingMods: withoutMissingMods, downloadBeforeStart } = run;
    const started = this.start(run.reason, { withoutMissingMods, downloadBeforeStart });
    if (this.#next) this.#next.isSecondTry = true;
    return started;
  }

  async #beforeStop(run: Run): Promise<void> {
    if (!run.wasOnline || !run.isStopWanted || run.endsWithoutTasks || run.hasGameEnded) return;
    const signal = run.lastTasksSignal;
    await walk(`Before the end, ${run.name}`, this.roads.beforeStop, { on: run, signal }).catch(() => {});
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
    const next = new Run(this.serverId, run.number + 1, 'crash');
    const refused = await checkRestart(run, next, next.signal).then(() => undefined, refusal);
    if (refused?.failure?.code === 'agreementNeeded') {
      warnInConsole(this.serverId, refused.failure);
      return false; // a start that fails would replace the cause of the crash
    }
    console.warn(
      `[AutoRestart] Unexpected exit detected for server ${this.serverId}. Auto-restarting in 3 seconds...`,
    );
    return true;
  }

  async #recover(): Promise<void> {
    const result = await this.start('crash');
    if (!result.success) {
      console.error(`[AutoRestart] Failed to auto-restart server ${this.serverId}:`, result.error);
    }
  }
}
