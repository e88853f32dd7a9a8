import type { SupabaseClient } from '@supabase/supabase-js';
import { messageOf } from '#node/errors';
import { analyticsService } from '../../app/analytics';
import { getServerListSnapshot } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { backendClient, withSupabaseRetry } from '../backend';

const BEAT_MS = 30_000;
/** An installation counts as gone when nothing was heard of it for longer. */
const ALIVE_MS = 35_000;
/** After a longer silence the backend may have marked the servers of this computer as offline. */
const SILENCE_MS = 2 * BEAT_MS;

export interface Instance {
  readonly install_id: string;
  readonly last_seen: string;
}

/**
 * Whether no other installation of the account was heard of lately. The backend's clock counts, which the own row tells:
 * the one of this computer may be wrong.
 */
export function isLastOne(
  instances: readonly Instance[],
  installId: string,
  sinceOwnBeatMs: number,
): boolean {
  const own = instances.find(({ install_id }) => install_id === installId);
  if (!own) return false;
  const now = Date.parse(own.last_seen) + sinceOwnBeatMs;
  return !instances.some(
    ({ install_id, last_seen }) => install_id !== installId && now - Date.parse(last_seen) <= ALIVE_MS,
  );
}

/** The servers of this computer that players can join, by their ids at the backend. */
const runningServers = (): readonly string[] =>
  getServerListSnapshot().flatMap(({ id, supabaseLocalServerId }) =>
    supabaseLocalServerId && getCachedServerStatus(id)?.status === 'online' ? [supabaseLocalServerId] : [],
  );

/** Tells the backend every half minute that the user is there, and which servers run here. */
export class Presence {
  readonly #end = new AbortController();
  #timer: NodeJS.Timeout | undefined;
  #beating: Promise<void> | undefined;
  /** Also when no answer came: the backend may have heard it. */
  #lastBeatAt: number | undefined;
  /** By the clock on the wall, which goes on while the computer sleeps. */
  #heardAt = Date.now();
  /** Called when the backend hears this computer again after a silence. */
  onReturn: (() => void) | undefined;

  constructor(private readonly userId: string) {}

  start(): void {
    if (this.#timer || this.#end.signal.aborted) return;
    this.#timer = setInterval(() => this.#beat(), BEAT_MS).unref();
    this.#beat();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#end.abort();
  }

  /**
   * Says goodbye: friends see the user as offline, unless another installation is still there. `as`: the client, when
   * somebody else is signed in already.
   */
  async end(as?: SupabaseClient): Promise<void> {
    this.stop();
    await this.#beating; // a late sign of life would say "online" again
    const client = as ?? (await backendClient());
    if (!client) return;
    await this.#hideServers(client);
    if (this.#lastBeatAt === undefined) return;
    // Without a session, the backend shows nobody's installations.
    if (!as && !(await client.auth.getSession()).data.session) return;
    const { installId } = await analyticsService.ensureIdsLoaded();
    const { data } = await withSupabaseRetry(() =>
      client.from('user_instances').select('install_id,last_seen').eq('user_id', this.userId),
    );
    if (!isLastOne(data ?? [], installId, performance.now() - this.#lastBeatAt)) return;
    await withSupabaseRetry(() =>
      client.from('users').update({ status: 'offline' }).eq('id', this.userId).eq('status', 'online'),
    );
  }

  /** Servers run on without the account, which this computer needs to tell friends of their end. */
  async #hideServers(client: SupabaseClient): Promise<void> {
    const ids = runningServers();
    if (ids.length === 0) return;
    const hidden = { status: 'offline', online_player_count: 0 };
    await withSupabaseRetry(() =>
      client.from('servers').update(hidden).in('id', ids).eq('owner', this.userId),
    );
  }

  #beat(): void {
    this.#beating ??= this.#send()
      .catch((error) => {
        if (!this.#end.signal.aborted) console.warn('[Presence] No sign of life was sent:', messageOf(error));
      })
      .finally(() => {
        this.#beating = undefined;
      });
  }

  async #send(): Promise<void> {
    const client = await backendClient();
    const { installId } = await analyticsService.ensureIdsLoaded();
    const beat = { _user_id: this.userId, _install_id: installId, _server_ids: runningServers() };
    await withSupabaseRetry(
      async () => {
        this.#lastBeatAt = performance.now();
        return client?.rpc('handle_app_heartbeat', beat).abortSignal(AbortSignal.timeout(BEAT_MS));
      },
      { signal: this.#end.signal, maxRetries: 2, initialDelayMs: 1000, disableDefaultHealthCheck: true },
    );
    const silenceMs = Date.now() - this.#heardAt;
    this.#heardAt = Date.now();
    if (silenceMs > SILENCE_MS) this.onReturn?.();
  }
}
