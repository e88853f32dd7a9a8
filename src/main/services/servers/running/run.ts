import type { Failure } from '#shared/texts/failures';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { StoredServer } from '#shared/types/server-record';
import type { McServerConnection } from '../control-service';

/** Why a server is started. Steps of its road name the reasons for which they are left out. */
export type StartReason =
  | 'by hand'
  | 'restart'
  /** It comes back by itself. */
  | 'crash'
  /** By a task of its own. */
  | 'schedule'
  | 'scheduled restart'
  /** With the application. */
  | 'application'
  /** For the first time, by whoever creates it. */
  | 'creation';

const UNATTENDED: readonly StartReason[] = ['crash', 'schedule', 'scheduled restart', 'application'];

/** For everything outside this computer together. */
const OUTSIDE_MS = 4000;

/**
 * One run of a server, from the wish to start it until nothing of it is left. Whatever belongs to a run hangs on it, so
 * that it can end nothing but itself.
 */
export class Run {
  /** Resolves when the server is ready for players, or will not be. */
  readonly started: Promise<StartResult>;
  /** Tells whoever waits for `started`. Only the first call counts. */
  readonly answer: (result: StartResult) => void;

  /** The server as its record stood when the run began, with what the start has changed since. */
  server: StoredServer | undefined;
  service: McServerConnection | undefined;
  /** Of the game, or of the script above it. */
  pid: number | undefined;
  /** Mods that its server needs, that are not in the folder and that cannot be had now. */
  missingMods: readonly string[] = [];
  /** The player knows that mods are missing, and wants to start all the same. */
  acceptsMissingMods = false;
  /** Another Java than the chosen one, which does not run the server. */
  wantsFittingJava = false;
  /** Which copy of a shared world the player has chosen, if they were asked. */
  downloadBeforeStart: boolean | undefined;
  /** The port of the run before was taken by another program at the last moment. */
  isSecondTry = false;
  /** What the player is told of a start that goes on all the same. */
  readonly notes: Failure[] = [];
  /** Whether its game was launched, as far as we know. */
  isLaunched = false;
  hasGameEnded = false;
  /** Was ready for players once. */
  wasOnline = false;
  /** Somebody wanted it to end: that is no crash. */
  isStopWanted = false;
  /** Its game is asked to end at once: nothing is said or done before. */
  endsWithoutTasks = false;
  /** Why it ended, if nobody wanted that. */
  failure: unknown;
  /** The steps towards a launched game have come to rest. */
  launch: Promise<void> = Promise.resolve();
  /** The game is gone, and everything else is on its way out. */
  gameEnd: Promise<void> = Promise.resolve();
  /** Nothing is left. */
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

  /** For the log. */
  get name(): string {
    return `run ${this.number} of ${this.server?.name ?? this.serverId}`;
  }

  /** For steps that come after the server was found. */
  get record(): StoredServer {
    if (!this.server) throw new Error(`Nothing is known of ${this.serverId} yet`);
    return this.server;
  }

  /** Perhaps nobody is there to answer a question. */
  get isUnattended(): boolean {
    return UNATTENDED.includes(this.reason);
  }

  /** Whether the user's agreement to the script and Java of an earlier start counts. */
  get reusesAgreement(): boolean {
    return this.isUnattended || this.reason === 'restart' || this.isSecondTry;
  }

  /** Aborted as soon as the run is to end, or has ended: no step towards a running server is taken after that. */
  get signal(): AbortSignal {
    return this.#start.signal;
  }

  /** Aborted when the game is to end at once, whether it has saved or not. */
  get forceSignal(): AbortSignal {
    return this.#force.signal;
  }

  /** Aborted when the game is no longer to wait for what is done before its end. */
  get lastTasksSignal(): AbortSignal {
    return this.#lastTasks.signal;
  }

  leaveLastTasks(): void {
    this.#lastTasks.abort();
  }

  cancelStart(): void {
    this.#start.abort();
  }

  forceEnd(): void {
    this.#force.abort();
    this.leaveLastTasks();
  }

  /** Does something that may ask outside services for `msLeft`, which the start has for all of them together. */
  async askOutside<Value>(work: (msLeft: number) => Promise<Value>): Promise<Value> {
    const startedAt = performance.now();
    try {
      return await work(this.#outsideMs);
    } finally {
      this.#outsideMs = Math.max(0, this.#outsideMs - (performance.now() - startedAt));
    }
  }

  /** Called when the run ends: for whatever listens to the game. */
  onEnd(close: () => void): void {
    this.#closers.push(close);
  }

  closeStreams(): void {
    for (const close of this.#closers.splice(0)) close();
  }
}
