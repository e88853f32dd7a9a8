import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import { withoutWaitingForNetwork } from '#node/retry';
import { SingleFlight } from '#node/single-flight';

/** How long a service may take until the last known list has to do. */
const PATIENCE_MS = 3000;
/** New builds come out every day, and the application may run for weeks. */
const FRESH_MS = 10 * 60_000;

/** What is fetched, or what was known before when that takes long or fails. */
export const orEarlier = <Value>(fetched: Promise<Value>, earlier: Value | undefined): Promise<Value> =>
  earlier === undefined
    ? fetched
    : Promise.race([fetched, sleep(PATIENCE_MS, earlier, { ref: false })]).catch(() => earlier);

type Lists = Readonly<Record<string, readonly unknown[]>>;

/** Lists of outside services by name. The last known one serves while its service is out of reach. */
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

  /** Fails when nobody answers and nothing was known. Each name always has entries of the same kind. */
  async get<Entry>(name: string, fetch: () => Promise<readonly Entry[]>): Promise<readonly Entry[]> {
    const fresh = this.#fresh.get(name);
    if (fresh && performance.now() - fresh.at < FRESH_MS) return fresh.list as readonly Entry[];
    const stored = await this.#file.read().catch((): Lists => ({}));
    const earlier = Object.hasOwn(stored, name) ? stored[name] : undefined;
    const fetched = this.#fetches.run(name, async () => {
      const list = await withoutWaitingForNetwork(fetch);
      this.#fresh.set(name, { list, at: performance.now() });
      await this.#file
        .update((lists) => ({ ...lists, [name]: list }))
        .catch((error) => console.warn(`[Catalogues] ${name} was not stored:`, messageOf(error)));
      return list;
    });
    return (await orEarlier(fetched, earlier)) as readonly Entry[];
  }
}
