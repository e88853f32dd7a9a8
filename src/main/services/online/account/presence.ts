import type { SupabaseClient } from '@supabase/supabase-js';
import { timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { analyticsService } from '../../app/analytics';
import { getServerListSnapshot } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { backendClient, withSupabaseRetry } from '../backend';

const HEARTBEAT_MS = 30_000;
/** An installation counts as offline after this time without a heartbeat. */
const ALIVE_MS = 35_000;
/** After a longer pause the backend may have marked this computer's servers as offline. */
const RETURN_AFTER_MS = 2 * HEARTBEAT_MS;

export interface Installation {
  readonly install_id: string;
  readonly last_seen: string;
}

/**
 * Whether no other installation of the account is online. Compares times of the backend only, because this
 * computer's clock may be wrong.
 */
export function isLastInstallation(
  installations: readonly Installation[],
  installId: string,
  sinceOwnBeatMs: number,
): boolean {
  const own = installations.find(({ install_id }) => install_id === installId);
  if (!own) return false;
  const now = Date.parse(own.last_seen) + sinceOwnBeatMs;
  return !installations.some(
    ({ install_id, last_seen }) => install_id !== installId && now - Date.parse(last_seen) <= ALIVE_MS,
  );
}

/** The ids at the backend of the servers on this computer that players can join. */
const runningServers = (): readonly string[] =>
  getServerListSnapshot().flatMap(({ id, supabaseLocalServerId }) =>
    supabaseLocalServerId && getCachedServerStatus(id)?.status === 'online' ? [supabaseLocalServerId] : [],
  );

/** Tells the backend every 30 seconds that the user is online, and which servers run on this computer. */
export class Presence {
  readonly #end = new AbortController();
  #timer: NodeJS.Timeout | undefined;
  #currentHeartbeat: Promise<void> | undefined;
  /** Also set when no answer came, because the backend may have received the heartbeat. */
  #lastHeartbeatAt: number | undefined;
  /** By the system clock, which continues while the computer sleeps. */
  #answeredAt = Date.now();
  /** Called when the backend receives heartbeats again after a pause. */
  onReturn: (() => void) | undefined;

  constructor(private readonly userId: string) {}

  start(): void {
    if (this.#timer || this.#end.signal.aborted) return;
    this.#timer = setInterval(() => this.#sendHeartbeat(), HEARTBEAT_MS).unref();
    this.#sendHeartbeat();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#end.abort();
  }

  /**
   * Shows the user as offline, unless another installation is still online. `as` is the user's own client,
   * needed when another user has signed in already.
   */
  async end(as?: SupabaseClient): Promise<void> {
    this.stop();
    await this.#currentHeartbeat; // a late heartbeat would set the user online again
    const client = as ?? (await backendClient());
    if (!client) return;
    await this.#hideServers(client);
    if (this.#lastHeartbeatAt === undefined) return;
    // Without a session the backend returns no installations.
    if (!as && !(await client.auth.getSession()).data.session) return;
    const { installId } = await analyticsService.ensureIdsLoaded();
    const { data } = await withSupabaseRetry(() =>
      client.from('user_instances').select('install_id,last_seen').eq('user_id', this.userId),
    );
    if (!isLastInstallation(data ?? [], installId, performance.now() - this.#lastHeartbeatAt)) return;
    await withSupabaseRetry(() =>
      client.from('users').update({ status: 'offline' }).eq('id', this.userId).eq('status', 'online'),
    );
  }

  /**
   * Shows this computer's servers as offline, because without the account this computer cannot report their
   * end later.
   */
  async #hideServers(client: SupabaseClient): Promise<void> {
    const ids = runningServers();
    if (ids.length === 0) return;
    const hidden = { status: 'offline', online_player_count: 0 };
    await withSupabaseRetry(() =>
      client.from('servers').update(hidden).in('id', ids).eq('owner', this.userId),
    );
  }

  #sendHeartbeat(): void {
    this.#currentHeartbeat ??= this.#send()
      .catch((error) => {
        if (!this.#end.signal.aborted)
          console.warn('[Presence] Could not send a heartbeat:', messageOf(error));
      })
      .finally(() => {
        this.#currentHeartbeat = undefined;
      });
  }

  async #send(): Promise<void> {
    const client = await backendClient();
    const { installId } = await analyticsService.ensureIdsLoaded();
    const heartbeat = { _user_id: this.userId, _install_id: installId, _server_ids: runningServers() };
    await withSupabaseRetry(
      async () => {
        this.#lastHeartbeatAt = performance.now();
        return client?.rpc('handle_app_heartbeat', heartbeat).abortSignal(timeLimit(HEARTBEAT_MS));
      },
      { signal: this.#end.signal, maxRetries: 2, initialDelayMs: 1000, disableDefaultHealthCheck: true },
    );
    const silenceMs = Date.now() - this.#answeredAt;
    this.#answeredAt = Date.now();
    if (silenceMs > RETURN_AFTER_MS) this.onReturn?.();
  }
}
