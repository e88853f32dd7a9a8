import type { StartResult } from '#shared/types/contract/servers/running';
import type { StoredServer } from '#shared/types/server-record';
import type { McServerConnection } from '../control-service';

/**
 * One run of a server, from the wish to start it until nothing of it is left. Whatever belongs to a run hangs on it, so
 * that it can end nothing but itself.
 */
export class Run {
  /** Answers when the server is ready for players, or will not be. */
  readonly started: Promise<StartResult>;
  /** Answers whoever waits for `started`. Only the first answer counts. */
  readonly answer: (result: StartResult) => void;

  /** The server as its record stood when the run began. */
  server: StoredServer | undefined;
  service: McServerConnection | undefined;
  /** Of the game, or of the script above it. */
  pid: number | undefined;
  /** When its game ran for certain, in milliseconds since 1970. */
  launchedAt: number | undefined;
  /** The game was not launched for this run: it ran already. */
  isFound = false;
  hasGameEnded = false;
  /** Was ready for players once. */
  wasOnline = false;
  /** Somebody wanted it to end: that is no crash. */
  isStopWanted = false;
  /** Why it ended, if nobody wanted that. */
  failure: unknown;
  /** The steps towards a launched game have come to rest. */
  launch: Promise<void> = Promise.resolve();
  /** The game is gone, and everything else is on its way out. */
  gameEnd: Promise<void> = Promise.resolve();
  /** Nothing is left. */
  end: Promise<void> = Promise.resolve();

  readonly #goingUp = new AbortController();
  readonly #patience = new AbortController();
  readonly #relays: (() => void)[] = [];

  constructor(
    readonly serverId: string,
    readonly number: number,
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

  /** Aborted as soon as the run is to end, or has ended: no step towards a running server is taken after that. */
  get signal(): AbortSignal {
    return this.#goingUp.signal;
  }

  /** Aborted when nobody waits any longer for the game to save. */
  get patience(): AbortSignal {
    return this.#patience.signal;
  }

  giveUp(): void {
    this.#goingUp.abort();
  }

  losePatience(): void {
    this.#patience.abort();
  }

  /** Something that follows the game and is closed with the run. */
  follow(close: () => void): void {
    this.#relays.push(close);
  }

  closeRelays(): void {
    for (const close of this.#relays.splice(0)) close();
  }
}
