import { messageOf } from '#node/errors';
import type { BackendRow } from '#shared/types/contract/online/data';
import { backendClient, withSupabaseRetry } from '../backend';

/** One settings file of a shared server, or its list of online players. */
interface PropertiesRow {
  readonly server_id: string;
  readonly property_key: string;
  readonly property_value: unknown;
  /** The backend sets this time at each change. */
  readonly updated_at: string;
}

/** The backend's times are more precise than a `Date`, so equal dates are compared as texts. */
export const isNewer = (one: string, other: string): boolean =>
  Date.parse(one) === Date.parse(other) ? one > other : Date.parse(one) > Date.parse(other);

const isCompleteRow = (row: BackendRow): boolean =>
  ['server_id', 'property_key', 'updated_at'].every((column) => typeof row[column] === 'string') &&
  row.property_value !== undefined;

/** The newest known rows. Late events with older rows are ignored. */
export class PropertiesRows {
  readonly #rows = new Map<string, Map<string, PropertiesRow>>();

  /** Returns false for an incomplete row, which the caller has to read from the backend. */
  store(given: BackendRow): boolean {
    if (!isCompleteRow(given)) return false;
    const row = given as unknown as PropertiesRow;
    const ofServer = this.#rows.get(row.server_id) ?? new Map<string, PropertiesRow>();
    this.#rows.set(row.server_id, ofServer);
    const storedRow = ofServer.get(row.property_key);
    if (!storedRow || isNewer(row.updated_at, storedRow.updated_at)) ofServer.set(row.property_key, row);
    return true;
  }

  get = (cloudServerId: string, key: string): PropertiesRow | undefined =>
    this.#rows.get(cloudServerId)?.get(key);

  forget(cloudServerId: string): void {
    this.#rows.delete(cloudServerId);
  }

  /** Returns the number of rows, which is 0 when the user is no member of the server. */
  async read(cloudServerId: string): Promise<number> {
    const client = await backendClient();
    if (!client) return 0;
    const { data } = await withSupabaseRetry(() =>
      client.from('properties').select('*').eq('server_id', cloudServerId),
    );
    for (const row of data ?? []) this.store(row);
    return data?.length ?? 0;
  }

  /** Returns false, and changes nothing, when another member has changed the row meanwhile. */
  async write(row: PropertiesRow, property_value: string): Promise<boolean> {
    const client = await backendClient();
    if (!client) return false;
    const { server_id, property_key, updated_at } = row;
    const { data } = await withSupabaseRetry(() =>
      client
        .from('properties')
        .update({ property_value })
        .match({ server_id, property_key, updated_at })
        .select('*'),
    );
    for (const written of data ?? []) this.store(written);
    return Boolean(data?.length);
  }
}

export const ONLINE_PLAYERS_PROPERTY_KEY = 'online_players.json';

/** Publishes the online players of a server on this computer. Returns whether that worked. */
export async function pushOnlinePlayers(cloudServerId: string, players: readonly string[]): Promise<boolean> {
  try {
    const client = await backendClient();
    const answer = await client
      ?.from('properties')
      .update({ property_value: JSON.stringify(players) })
      .match({ server_id: cloudServerId, property_key: ONLINE_PLAYERS_PROPERTY_KEY });
    if (answer?.error) throw answer.error;
    return true;
  } catch (error) {
    console.warn('[propertiesSync] Could not publish the online players:', messageOf(error));
    return false;
  }
}

/** Undefined for a value that is not a list of names. */
export function onlinePlayersIn(value: unknown): readonly string[] | undefined {
  if (value === null || value === '') return [];
  try {
    const read: unknown = typeof value === 'string' ? JSON.parse(value) : value;
    return Array.isArray(read) && read.every((name) => typeof name === 'string') ? read : undefined;
  } catch {
    return undefined;
  }
}
