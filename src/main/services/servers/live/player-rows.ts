import { isBanInForce } from '#shared/rules/bans';
import { PLAYER_FILES } from '#shared/rules/server-kinds';
import type { PlayerEntry } from '#shared/types/contract/servers/live';

/** The player lists of a server, each in a separate file. */
export const PLAYER_LISTS = ['ops', 'whitelist', 'banned', 'usercache'] as const;
export type PlayerList = (typeof PLAYER_LISTS)[number];

/** Player names by id, in the order of the file. */
export type PlayerNames = ReadonlyMap<string, string>;
export type PlayerSnapshots = Readonly<Record<PlayerList, PlayerNames>>;

export function playerListFile(list: PlayerList, isBedrock: boolean): string {
  const { operators, whitelist, bans } = PLAYER_FILES[isBedrock ? 'bedrock' : 'java'];
  return { ops: operators, whitelist, banned: bans, usercache: 'usercache.json' }[list];
}

type Entry = Readonly<Record<string, unknown>>;

/** The id and the name of an entry; empty if it does not name a player. */
function idAndNameOf(list: PlayerList, isBedrock: boolean, entry: Entry): readonly unknown[] {
  const { uuid, xuid, name, permission } = entry;
  if (list === 'banned' && !isBanInForce(entry)) return [];
  if (!isBedrock) return [uuid, name];
  if (list === 'whitelist') return [xuid || name, name];
  if (list === 'usercache') return [xuid, name];
  if (list === 'ops') return permission === 'operator' ? [xuid, name || xuid] : [];
  const id = uuid || xuid || name;
  return [id, name || id];
}

/** Undefined if the text is not a list, such as an incompletely written file. */
export function readPlayerNames(
  list: PlayerList,
  isBedrock: boolean,
  text: string | undefined,
): PlayerNames | undefined {
  const entries = readList(text);
  if (!entries) return undefined;
  const names = new Map<string, string>();
  for (const entry of entries) {
    if (typeof entry !== 'object' || entry === null) continue;
    const [id, name] = idAndNameOf(list, isBedrock, entry as Entry);
    if (id && name) names.set(String(id), String(name));
  }
  return names;
}

export function readList(text: string | undefined): readonly unknown[] | undefined {
  try {
    const read: unknown = JSON.parse((text ?? '').replace(/^\uFEFF/, ''));
    return Array.isArray(read) ? read : undefined;
  } catch {
    return undefined;
  }
}

const FLAGS = { ops: 'isOp', whitelist: 'isWhitelisted', banned: 'isBanned' } as const;

/** One row per player in any list, beginning with the players who have joined the server before. */
export function playerRows(snapshots: PlayerSnapshots, isBedrock: boolean): readonly PlayerEntry[] {
  const rows = new Map<string, PlayerEntry>();
  const row = (id: string, name: string): PlayerEntry => ({
    id,
    uuid: id,
    name,
    isOp: false,
    isWhitelisted: false,
    isBanned: false,
  });
  for (const [id, name] of snapshots.usercache) rows.set(id, row(id, name));
  for (const list of ['ops', 'whitelist', 'banned'] as const) {
    for (const [key, name] of snapshots[list]) {
      // Bedrock's allowlist may contain names without ids.
      const listedPlayer =
        rows.get(key) ?? (isBedrock ? [...rows.values()].find((each) => each.name === key) : undefined);
      const player = listedPlayer ?? row(key, name);
      rows.set(player.id, { ...player, [FLAGS[list]]: true });
    }
  }
  return [...rows.values()];
}
