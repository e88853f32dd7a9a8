import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { gameRunningIn } from '#node/game-process';
import { runSteps, type Step } from '#node/steps';
import type { Failure } from '#shared/texts/failures';
import type { StartResult } from '#shared/types/contract/servers/running';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { sendToRenderer } from '../../app/broadcast';
import { safeUpdateTrayMenu } from '../../app/tray';
import { getServerRecord, updateServerInList } from '../list';
import { activeProcesses, setCachedServerStatus, showWarningInConsole } from '../live';
import { hasLog4jFix } from '../versions';
import { endGame, followGame } from './game';
import { needsAgreement } from './java-security';
import { hasLostListenPort, releaseListenPort } from './listen-port';
import { isPortNotice, type PortNotice, withEarlierNotices } from './moved-ports';
import { Run, type StartReason } from './run';
import { refusal, startResultOfEndedRun } from './run-end';
import { checkRestart, findServerWithFolder, GameIsRunning, saveVersionPlayed } from './starting';
import {
  admitCrashRestart,
  isStartingUp,
  nextState,
  type ServerEvent,
  type ServerState,
  STATUS_OF,
} from './states';

const RECOVERY_PAUSE_MS = 3000;
/** How long quitting waits for the "on stop" tasks of a server. */
const STOP_TASKS_AT_QUIT_MS = 10_000;

/** The steps of a server's life. The caller provides them, because they use services that import this folder. */
export interface ServerWorkflows {
  /** Launch the game. */
  readonly start: readonly Step<Run>[];
  /** Run once the server is ready for players. */
  readonly online: readonly Step<Run>[];
  /** Run before a requested stop, while players are still online. */
  readonly beforeStop: readonly Step<Run>[];
  /** Clean up after the game has ended. The next run waits for them. */
  readonly stop: readonly Step<Run>[];
}

export interface StartOptions {
  /** The record of a new server that is not in the list yet. */
  readonly server?: StoredServer;
  /** Called when the game has been launched, after all questions to the user. */
  readonly onLaunched?: () => void;
  /** Starts without missing mods. The world then loses the blocks of these mods. */
  readonly withoutMissingMods?: boolean;
  /** Uses a compatible Java instead of the chosen one. */
  readonly withFittingJava?: boolean;
  /** The user's choice between two copies of a shared world: true for the copy in the cloud. */
  readonly downloadBeforeStart?: boolean;
}

export type RestartOptions = Pick<StartOptions, 'withoutMissingMods'>;

export interface StopOptions {
  /** Resolves after the cleanup instead of right after the end of the game. */
  readonly waitForFullState?: boolean;
  /** Kills the game without saving. */
  readonly force?: boolean;
  /** Skips the "on stop" tasks. */
  readonly withoutTasks?: boolean;
}

/** These runs continue the one before, so the user's consent to it still holds. */
const CONTINUES: readonly StartReason[] = ['restart', 'scheduled restart', 'crash'];

/** Starts and stops one server. All callers use this class, so that two runs never overlap. */
export class ServerRunner {
  #state: ServerState = 'offline';
  /** The run that began last. */
  #run: Run;
  /** A requested run that waits for the cleanup of the current one. */
  #next: Run | undefined;
  /** Requested runs that work on the folder has cut short or delayed. The next start answers their callers. */
  #interrupted: Run[] = [];
  #crashRestarts: readonly number[] = [];
  /** Port changes of failed starts, which the user still has to tell the players. */
  #portNotices: readonly PortNotice[] = [];
  #restartTimer: NodeJS.Timeout | undefined;

  constructor(
    readonly serverId: string,
    private readonly workflows: ServerWorkflows,
  ) {
    this.#run = new Run(serverId, 0, 'by hand');
  }

  get state(): ServerState {
    return this.#state;
  }

  /** Returns the result of the current start if the server is already starting. */
  start(
    reason: StartReason,
    { server, onLaunched, withoutMissingMods, withFittingJava, downloadBeforeStart }: StartOptions = {},
  ): Promise<StartResult> {
    if (application.isQuiting) {
      return Promise.resolve(refusal(new FailureError('appClosing', { app: application.name })));
    }
    if (this.#state === 'online') return Promise.resolve({ success: true });
    if (isStartingUp(this.#state)) return this.#run.started;
    if (this.#state === 'ending' && this.#run.isPaused) {
      const run = this.#createRun(reason);
      this.#interrupted.push(run);
      return run.started;
    }
    this.#next ??= this.#createRun(reason);
    this.#next.server ??= server;
    this.#next.onLaunched ??= onLaunched;
    this.#next.acceptsMissingMods ||= withoutMissingMods === true;
    this.#next.wantsFittingJava ||= withFittingJava === true;
    this.#next.downloadBeforeStart ??= downloadBeforeStart;
    const { started } = this.#next;
    for (const { answer } of this.#interrupted.splice(0)) void started.then(answer);
    this.#handleEvent('start', this.#run);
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
    if (application.isQuiting) setTimeout(() => run.abortStopTasks(), STOP_TASKS_AT_QUIT_MS).unref();
    this.#next?.answer(refusal(new FailureError('startCancelled')));
    this.#next = undefined;
    this.#handleEvent('stop', run);
    const result = await run.gameEnd.then(
      (): PlainResult => ({ success: true }),
      (error): PlainResult => refusal(new FailureError('stopFailed', { detail: messageOf(error) })),
    );
    if (waitForFullState) await run.end;
    return result;
  }

  #createRun(reason: StartReason): Run {
    const run = new Run(this.serverId, this.#run.number + 1, reason);
    const failure = knownFailureOf(this.#run.failure);
    if (failure?.code === 'javaDoesNotFit') run.neededJava = Number(failure.values.needed);
    if (CONTINUES.includes(reason)) run.missingMods = run.acceptedMods = this.#run.missingMods;
    return run;
  }

  /** Stops an online server first; an offline server just starts. */
  async restart(
    reason: 'restart' | 'scheduled restart' = 'restart',
    options: RestartOptions = {},
  ): Promise<StartResult> {
    if (this.#state !== 'online') return this.start(reason === 'restart' ? 'by hand' : 'schedule', options);
    const run = this.#run;
    const next = this.#createRun(reason);
    next.acceptsMissingMods = options.withoutMissingMods === true;
    const refused = await checkRestart(run, next, run.signal).then(() => undefined, refusal);
    const isCurrent = this.#run === run;
    // During the check, the user may have stopped the server or requested another restart.
    if (isCurrent && run.isStopWanted && !run.isPaused && !this.#next)
      return refusal(new FailureError('startCancelled'));
    if (refused && !run.isStopWanted) {
      if (next.isUnattended && refused.failure) showWarningInConsole(this.serverId, refused.failure);
      return refused;
    }
    if (isCurrent && this.#state === 'online') void this.stop();
    return this.start(reason, options);
  }

  /**
   * Stops an active server while `work` changes its folder, and starts it again afterwards, also when the work has
   * failed. Throws without stopping a server that could not start again.
   */
  async pauseFor<Value>(work: () => Promise<Value>): Promise<Value> {
    if (this.#state === 'online') {
      await checkRestart(this.#run, this.#createRun('restart'), this.#run.signal);
    }
    let isWanted = false;
    try {
      await this.pause((mustStartAgain) => {
        isWanted = mustStartAgain;
      });
      return await work();
    } finally {
      if (isWanted) void this.start('restart');
    }
  }

  /**
   * Stops an active server for work on its folder. `onStop` receives whether the caller must start it again, also when
   * the stop fails. That start also answers the callers whose start is interrupted.
   */
  async pause(onStop: (mustStartAgain: boolean) => void): Promise<void> {
    // After a crash, the server restarts only if its cleanup decides so.
    if (this.#state === 'ending' && !this.#run.isStopWanted) await this.#run.end;
    if (this.#state === 'offline') return;
    const isWanted = this.#state !== 'ending';
    if (isWanted) {
      this.#run.isPaused = true;
      if (this.#next) this.#interrupted.push(this.#next);
      this.#next = undefined;
    }
    onStop(isWanted);
    const stopped = await this.stop({ waitForFullState: true, force: isStartingUp(this.#state) });
    if (!stopped.success) throw new Error(stopped.error);
  }

  /** Stops a game that an earlier run of the application left running. A new start waits for this. */
  async endLeftover(server: StoredServer): Promise<void> {
    const isRunning = server.serverPath && (await gameRunningIn(server.serverPath));
    if (this.#state !== 'offline') return; // a start ends the leftover game itself
    if (!isRunning) {
      if (server.pid !== undefined) await updateServerInList(this.serverId, { pid: undefined });
      return;
    }
    const run = new Run(this.serverId, this.#run.number + 1, 'by hand');
    run.server = server;
    run.isLaunched = true;
    run.isStopWanted = true;
    this.#run = run;
    this.#handleEvent('found', run);
  }

  /**
   * Returns false and changes nothing for an event of an earlier run, or one that does not apply to the current state.
   */
  #handleEvent(event: ServerEvent, from: Run): boolean {
    const before = this.#state;
    const state = from === this.#run ? nextState(before, event) : undefined;
    if (!state) return false;
    this.#state = state;
    clearTimeout(this.#restartTimer);
    if (state === 'preparing') this.#beginRun();
    if (state === 'ending' && before !== 'restarting') this.#endRun(from);
    // A restart keeps the port, so that no other server can take it meanwhile.
    if (state === 'offline') releaseListenPort(this.serverId);
    if (state === 'recovering')
      this.#restartTimer = setTimeout(() => this.#restartAfterCrash(), RECOVERY_PAUSE_MS);
    this.#publishStatus();
    return true;
  }

  #publishStatus(): void {
    const { server } = this.#run;
    if (!server) return;
    const { serverId } = this;
    const status = STATUS_OF[this.#state];
    const version = status === 'offline' ? undefined : server.version;
    setCachedServerStatus({ serverId, status, version });
    sendToRenderer(IPC_CHANNELS.SERVER_STATUS_UPDATE, { serverId, status });
    safeUpdateTrayMenu();
  }

  #beginRun(): void {
    const run = this.#next ?? this.#createRun('crash');
    this.#next = undefined;
    this.#run = run;
    run.launch = this.#launch(run);
  }

  async #launch(run: Run): Promise<void> {
    const { serverId } = this;
    let warnings: readonly Failure[] = [];
    let wasRunning = false;
    try {
      run.server ??= await findServerWithFolder(serverId);
      this.#publishStatus();
      const { reason, signal } = run;
      const stepWarnings = await runSteps(`Start, ${run.name}`, this.workflows.start, {
        context: run,
        reason,
        signal,
      });
      warnings = [...withEarlierNotices(run.notes, this.#portNotices), ...stepWarnings];
    } catch (error) {
      wasRunning = error instanceof GameIsRunning;
      if (!wasRunning) {
        run.failure = error;
        this.#handleEvent('ended', run);
        return;
      }
    }
    run.isLaunched = true;
    if (!this.#handleEvent('launched', run)) return;
    run.onLaunched?.();
    for (const warning of warnings) showWarningInConsole(serverId, warning);
    activeProcesses.add(serverId);
    const ended = (cause?: FailureError) => {
      run.abortStopTasks();
      if (this.#handleEvent('ended', run)) run.failure = cause;
    };
    followGame(run, {
      version: (version) => {
        const { record, log4jFix } = run;
        if (!log4jFix || hasLog4jFix(record, version, log4jFix)) return;
        run.forceEnd();
        ended(new FailureError('gameUnprotected', { server: record.name, version }));
        void saveVersionPlayed(serverId, version);
      },
      ready: () => this.#markOnline(run, warnings),
      ended,
    });
    if (wasRunning) this.#markOnline(run, warnings);
    await updateServerInList(serverId, { pid: run.pid }).catch((error) =>
      console.error(`[startExistingServer] Failed to persist pid ${run.pid} for ${serverId}:`, error),
    );
  }

  #markOnline(run: Run, warnings: readonly Failure[]): void {
    if (!this.#handleEvent('ready', run)) return;
    run.wasOnline = true;
    this.#portNotices = [];
    run.answer({ success: true, ...(warnings.length > 0 && { warnings }) });
    const { reason, signal } = run;
    void runSteps(`Start, ${run.name}`, this.workflows.online, { context: run, reason, signal }).catch(
      () => {},
    );
  }

  #endRun(run: Run): void {
    run.cancelStart();
    run.gameEnd = run.launch.then(() => this.#beforeStop(run)).then(() => endGame(run));
    run.end = run.gameEnd
      .catch((error) => console.error(`[Stop, ${run.name}] The game could not be stopped:`, error))
      .then(() => runSteps(`Stop, ${run.name}`, this.workflows.stop, { context: run }))
      .then(() => this.#shouldRestart(run))
      .then(async (willRestart) => {
        if (!run.wasOnline) {
          this.#portNotices = withEarlierNotices(run.notes, this.#portNotices).filter(isPortNotice);
        }
        const retry = (await this.#hasLostPort(run)) ? this.#retryOnFreePort(run) : undefined;
        this.#handleEvent(willRestart ? 'crashed' : 'cleaned', run);
        if (retry) void retry.then(run.answer);
        else if (run.isPaused) this.#interrupted.push(run);
        else run.answer(startResultOfEndedRun(run));
      });
  }

  /**
   * Whether another program took the port before the game did. A restarted server keeps its port, which players know.
   */
  async #hasLostPort({ reason, isLaunched, wasOnline, isSecondTry }: Run): Promise<boolean> {
    const mayMove = reason === 'by hand' || reason === 'schedule' || reason === 'application';
    return mayMove && isLaunched && !wasOnline && !isSecondTry && hasLostListenPort(this.serverId);
  }

  /** Starts again on a free port, unless the user has cancelled the start. */
  #retryOnFreePort(run: Run): Promise<StartResult> | undefined {
    if (run.isStopWanted || application.isQuiting) return undefined;
    const started = this.start(run.reason, {
      withoutMissingMods: run.acceptsMissingMods,
      withFittingJava: run.wantsFittingJava,
      downloadBeforeStart: run.downloadBeforeStart,
    });
    if (this.#next) this.#next.isSecondTry = true;
    return started;
  }

  async #beforeStop(run: Run): Promise<void> {
    if (!run.wasOnline || !run.isStopWanted || run.endsWithoutTasks || run.hasGameEnded) return;
    const signal = run.stopTasksSignal;
    await runSteps(`Before stop, ${run.name}`, this.workflows.beforeStop, { context: run, signal }).catch(
      () => {},
    );
  }

  async #shouldRestart(run: Run): Promise<boolean> {
    if (!run.wasOnline || run.isStoppedInGame) return false;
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
    const next = this.#createRun('crash');
    const refused = await checkRestart(run, next, next.signal).then(() => undefined, refusal);
    if (refused?.failure && needsAgreement(refused.failure.code)) {
      showWarningInConsole(this.serverId, refused.failure);
      return false; // a failed start would hide the cause of the crash
    }
    console.warn(
      `[AutoRestart] Unexpected exit detected for server ${this.serverId}. Auto-restarting in 3 seconds...`,
    );
    return true;
  }

  async #restartAfterCrash(): Promise<void> {
    const result = await this.start('crash');
    if (!result.success) {
      console.error(`[AutoRestart] Failed to auto-restart server ${this.serverId}:`, result.error);
    }
  }
}
