import { throwIfAborted } from '#node/cancellation';
import { errorOf, FailureError, knownFailureOf } from '#node/failure';

/** Long enough for a slow line to carry what the system has taken for it. */
const STANDSTILL_MS = 15_000;
const LOOK_MS = 1000;

/** Answers whether work that stands still is to end, and hears why it does. */
export type GivesUp = (why: unknown) => boolean;

/** Follows whether anything still gets through of what is on its way to the storage. */
export class Movement {
  /** As long as files are only being prepared here, nothing stands still. */
  #underWay = 0;
  #movedAt = 0;
  /** Undefined while there is no answer at all. */
  #trouble: unknown;
  #service = '';

  /** Something has got through that had not before. */
  moved(): void {
    this.#movedAt = performance.now();
    this.#trouble = undefined;
  }

  /** It is tried again. */
  failed(error: unknown): void {
    this.#trouble = error;
  }

  /** Sends one of the files to a service, or asks for its place. */
  async carry<Result>(service: string, send: () => Promise<Result>): Promise<Result> {
    if (this.#underWay === 0) this.moved();
    this.#service = service;
    this.#underWay += 1;
    try {
      const result = await send();
      this.moved();
      return result;
    } finally {
      this.#underWay -= 1;
    }
  }

  /** Does work that sends files, and asks every second whether to give it up for as long as they stand still. */
  async watch<Result>(
    signal: AbortSignal,
    givesUp: GivesUp,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const end = new AbortController();
    let why: unknown;
    const look = setInterval(() => {
      const isStill = this.#underWay > 0 && performance.now() - this.#movedAt > STANDSTILL_MS;
      if (!isStill || end.signal.aborted) return;
      why = this.#trouble ?? new FailureError('serviceSilent', { service: this.#service });
      const known = knownFailureOf(why);
      if (known) why = errorOf(known, { cause: why }); // a refusal names an address that tells a player nothing
      if (givesUp(why)) end.abort();
    }, LOOK_MS);
    try {
      return await work(AbortSignal.any([signal, end.signal]));
    } catch (error) {
      throwIfAborted(signal);
      throw end.signal.aborted ? why : error;
    } finally {
      clearInterval(look);
    }
  }
}
