import { messageOf } from '#node/errors';
import type { BackendRow } from '#shared/types/contract/online/data';
import { backendClient, withSupabaseRetry } from '../backend';

/** One settings file of a shared server, or its list of players online. */
interface PropertiesRow {
  readonly server_id: string;
  readonly property_key: string;
  readonly property_value: unknown;
  /** Written by the backend at each change. */
  readonly updated_at: string;
}

/** Whether the backend has written one row after the other. It counts in smaller parts than a `Date`. */
export const isNewer = (one: string, other: string): boolean =>
  Date.parse(one) === Date.parse(other) ? one > other : Date.parse(one) > Date.parse(other);

const isWhole = (row: BackendRow): boolean =>
  ['server_id', 'property_key', 'updated_at'].every((column) => typeof row[column] === 'string') &&
  row.property_value !== undefined;

/** The newest rows that were heard of. What comes late changes nothing. */
export class PropertiesRows {
  readonly #rows = new Map<string, Map<string, PropertiesRow>>();

  /** Answers false for a change that does not carry its text: the row has to be read. */
  take(given: BackendRow): boolean {
    if (!isWhole(given)) return false;
    const row = given as unknown as PropertiesRow;
    const ofServer = this.#rows.get(row.server_id) ?? new Map<string, PropertiesRow>();
    this.#rows.set(row.server_id, ofServer);
    const known = ofServer.get(row.property_key);
    if (!known || isNewer(row.updated_at, known.updated_at)) ofServer.set(row.property_key, row);
    return true;
  }

  get = (cloudServerId: string, key: string): PropertiesRow | undefined =>
    this.#rows.get(cloudServerId)?.get(key);

  forget(cloudServerId: string): void {
    this.#rows.delete(cloudServerId);
  }

  /** Answers how many there are: none for somebody who does not belong to the server. */
  async read(cloudServerId: string): Promise<number> {
    const client = await backendClient();
    if (!client) return 0;
    const { data } = await withSupabaseRetry(() =>
      client.from('properties').select('*').eq('server_id', cloudServerId),
    );
    for (const row of data ?? []) this.take(row);
    return data?.length ?? 0;
  }

  /** Replaces the text of a row, unless somebody else has done so since. Answers whether it did. */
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
    for (const written of data ?? []) this.take(written);
    return Boolean(data?.length);
  }
}

export const ONLINE_PLAYERS_PROPERTY_KEY = 'online_players.json';

/** Shows the members who is on a server that runs here. Answers whether they know. */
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
    console.warn('[propertiesSync] The players online were not told:', messageOf(error));
    return false;
  }
}

/** Nothing for a value that is no list of names. */
export function onlinePlayersIn(value: unknown): readonly string[] | undefined {
  if (value === null || value === '') return [];
  try {
    const read: unknown = typeof value === 'string' ? JSON.parse(value) : value;
    return Array.isArray(read) && read.every((name) => typeof name === 'string') ? read : undefined;
  } catch {
    return undefined;
  }
}
