import type { FailureError } from '#node/failure';
import type { Failure } from '#shared/texts/failures';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { StoredServer } from '#shared/types/server-record';
import type { McServerConnection } from '../control-service';

/** Why a server is started. Some steps are skipped for some reasons. */
export type StartReason =
  | 'by hand'
  | 'restart'
  /** Restarted automatically after a crash. */
  | 'crash'
  /** Started by a scheduled task. */
  | 'schedule'
  | 'scheduled restart'
  /** Started together with the application. */
  | 'application'
  /** The first start of a new server. */
  | 'creation';

const UNATTENDED: readonly StartReason[] = ['crash', 'schedule', 'scheduled restart', 'application'];

/** Total time that a start waits for services on the internet. */
const OUTSIDE_MS = 4000;

/**
 * One run of a server, from the request to start it until its cleanup. The run holds all its resources, so that a late
 * cleanup cannot affect the next run.
 */
export class Run {
  /** Resolves when the server is ready for players or the start has failed. */
  readonly started: Promise<StartResult>;
  /** Resolves `started`. Only the first call counts. */
  readonly answer: (result: StartResult) => void;

  /** The server's record from the beginning of the run, with the changes that the start has made. */
  server: StoredServer | undefined;
  service: McServerConnection | undefined;
  /** The process id of the game, or of its start script. */
  pid: number | undefined;
  /** Required mods that are not in the folder and could not be downloaded. */
  missingMods: readonly string[] = [];
  /** Why missing files could not be saved, such as a full disk. */
  diskFailure: Failure | undefined;
  /** Why the server program could not be downloaded or updated. Matters only if there is none to start. */
  programFailure: FailureError | undefined;
  /** Whether the folder was compared with the required mods. Until then, any of them may be missing. */
  areModsCompared = false;
  /** The mods that were missing in the run before a restart too, with the user's consent. */
  acceptedMods: readonly string[] = [];
  /** The user chose to start without the missing mods. */
  acceptsMissingMods = false;
  /** The user chose to start with a compatible Java instead of the one in the record. */
  wantsFittingJava = false;
  /** The major version of Java that the previous run asked for. */
  neededJava: number | undefined;
  /** The copy of a shared world that the user has chosen, if there was a question. */
  downloadBeforeStart: boolean | undefined;
  /** The previous run failed because another program took its port. */
  isSecondTry = false;
  /** Warnings for the user that do not stop the start. */
  readonly notes: Failure[] = [];
  /** The Java arguments that protect this game from the Log4j vulnerability. Undefined if another run launched it. */
  log4jFix: readonly string[] | undefined;
  isLaunched = false;
  onLaunched: (() => void) | undefined;
  hasGameEnded = false;
  wasOnline = false;
  /** The user or a task requested the stop, so the end is not a crash. */
  isStopWanted = false;
  /** An operator entered "stop" in the game. */
  isStoppedInGame = false;
  /** Stopped for work on the folder, after which the server starts again. */
  isPaused = false;
  /** Skips the "on stop" tasks. */
  endsWithoutTasks = false;
  /** Why the run ended without a request to stop. */
  failure: unknown;
  /** Resolves when no start step is running any more. */
  launch: Promise<void> = Promise.resolve();
  /** Resolves when the game has ended, before the cleanup. */
  gameEnd: Promise<void> = Promise.resolve();
  /** Resolves after the cleanup. */
  end: Promise<void> = Promise.resolve();

  readonly #start = new AbortController();
  readonly #force = new AbortController();
  readonly #lastTasks = new AbortController();
  readonly #closers: (() => void)[] = [];
  #outsideMs = OUTSIDE_MS;

  constructor(
    readonly serverId: string,
    readonly number: number,
    readonly reason: StartReason,
  ) {
    let answer = (_result: StartResult) => {};
    this.started = new Promise((resolve) => {
      answer = resolve;
    });
    this.answer = answer;
  }

  /** The name of the run in the log. */
  get name(): string {
    return `run ${this.number} of ${this.server?.name ?? this.serverId}`;
  }

  /** The server's record. Throws before `server` is set. */
  get record(): StoredServer {
    if (!this.server) throw new Error(`The record of ${this.serverId} has not been loaded yet`);
    return this.server;
  }

  /** Whether the user may be away and unable to answer questions. */
  get isUnattended(): boolean {
    return UNATTENDED.includes(this.reason);
  }

  /** Whether the user's earlier agreement to the same script and Java is enough. */
  get reusesAgreement(): boolean {
    return this.isUnattended || this.reason === 'restart' || this.isSecondTry;
  }

  /** Aborted when the run ends or has to end, so that no further start step begins. */
  get signal(): AbortSignal {
    return this.#start.signal;
  }

  /** Aborted when the game has to be killed, even if it has not saved. */
  get forceSignal(): AbortSignal {
    return this.#force.signal;
  }

  /** Aborted when the game must no longer wait for the "on stop" tasks. */
  get stopTasksSignal(): AbortSignal {
    return this.#lastTasks.signal;
  }

  abortStopTasks(): void {
    this.#lastTasks.abort();
  }

  cancelStart(): void {
    this.#start.abort();
  }

  forceEnd(): void {
    this.#force.abort();
    this.abortStopTasks();
  }

  /** Runs work that may wait for internet services, and subtracts its time from the total that the start allows. */
  async askOutside<Value>(work: (msLeft: number) => Promise<Value>): Promise<Value> {
    const startedAt = performance.now();
    try {
      return await work(this.#outsideMs);
    } finally {
      this.#outsideMs = Math.max(0, this.#outsideMs - (performance.now() - startedAt));
    }
  }

  /** Registers a function that closes a stream of this run. */
  onEnd(close: () => void): void {
    this.#closers.push(close);
  }

  closeStreams(): void {
    for (const close of this.#closers.splice(0)) close();
  }
}
