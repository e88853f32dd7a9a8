import { isForPlayers } from '#shared/rules/installed-content';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { RequiredModRow } from '#shared/types/server-record';
import { formatServerTypeLabel } from '../../../lib/server-types';

/** Older versions stored the list as a text. It may be somebody else's, and hold entries that are none. */
export function parseRequiredMods(value: unknown): readonly RequiredModRow[] {
  try {
    const list: unknown = typeof value === 'string' ? JSON.parse(value) : value;
    return Array.isArray(list) ? list.filter((row) => typeof row === 'object' && row !== null) : [];
  } catch {
    return [];
  }
}

/** What a player installs to join. The rest is the server's own. */
export const modsForPlayers = ({
  required_mods: mods,
}: Partial<Pick<CloudServerRow, 'required_mods'>>): readonly RequiredModRow[] =>
  parseRequiredMods(mods).filter(isForPlayers);

/** The version as its author numbers it. Many rows only have the catalogue's id of it; then the file's name says more. */
export function versionTextOf(mod: RequiredModRow): string | undefined {
  const { versionNumber, modVersion, versionId, fileID, fileName, name } = mod;
  const isId = modVersion === versionId || modVersion === fileID;
  return versionNumber || (isId ? undefined : modVersion) || (fileName === name ? undefined : fileName);
}

export const isOnline = ({ status }: Pick<CloudServerRow, 'status'>): boolean => status === 'online';

/** "Fabric · 1.21.8" */
export const kindText = ({ server_type, version }: Pick<CloudServerRow, 'server_type' | 'version'>): string =>
  [formatServerTypeLabel(server_type ?? undefined), version].filter(Boolean).join(' · ');

/** "3/20" */
export const playersText = ({ online_player_count = 0, max_players }: CloudServerRow): string =>
  max_players ? `${online_player_count}/${max_players}` : String(online_player_count);
