import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import { withoutWaitingForNetwork } from '#node/retry';
import { SingleFlight } from '#node/single-flight';

/** How long to wait for a service before using the last known list. */
const MAX_WAIT_MS = 3000;
/** How long a list is reused, because new builds appear daily. */
const MAX_AGE_MS = 10 * 60_000;

/** The fetched value, or the earlier one if fetching fails or takes too long. */
export const withFallback = <Value>(fetched: Promise<Value>, earlier: Value | undefined): Promise<Value> =>
  earlier === undefined
    ? fetched
    : Promise.race([fetched, sleep(MAX_WAIT_MS, earlier, { ref: false })]).catch(() => earlier);

type Lists = Readonly<Record<string, readonly unknown[]>>;

/** Saved lists from internet services, used while a service is unreachable. */
export class KnownLists {
  readonly #file: JsonFile<Lists>;
  readonly #fetches = new SingleFlight<string, readonly unknown[]>();
  readonly #fresh = new Map<string, { readonly list: readonly unknown[]; readonly at: number }>();

  constructor(path: string) {
    this.#file = new JsonFile<Lists>(path, {
      parse: (read) =>
        typeof read === 'object' && read !== null && Object.values(read).every(Array.isArray)
          ? (read as Lists)
          : undefined,
      initial: () => ({}),
    });
  }

  /** Throws if the service is unreachable and no list is saved. */
  async get<Entry>(name: string, fetch: () => Promise<readonly Entry[]>): Promise<readonly Entry[]> {
    const fresh = this.#fresh.get(name);
    if (fresh && performance.now() - fresh.at < MAX_AGE_MS) return fresh.list as readonly Entry[];
    const stored = await this.#file.read().catch((): Lists => ({}));
    const earlier = Object.hasOwn(stored, name) ? stored[name] : undefined;
    const fetched = this.#fetches.run(name, async () => {
      const list = await withoutWaitingForNetwork(fetch);
      this.#fresh.set(name, { list, at: performance.now() });
      await this.#file
        .update((lists) => ({ ...lists, [name]: list }))
        .catch((error) => console.warn(`[Versions] The list for ${name} was not saved:`, messageOf(error)));
      return list;
    });
    return (await withFallback(fetched, earlier)) as readonly Entry[];
  }
}
