import { isForPlayers } from '#shared/rules/installed-content';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { RequiredModRow } from '#shared/types/server-record';
import { formatServerTypeLabel } from './server-types';

/**
 * Older versions stored the list as text. Another user may have written it, so invalid entries are skipped.
 */
export function parseRequiredMods(value: unknown): readonly RequiredModRow[] {
  try {
    const list: unknown = typeof value === 'string' ? JSON.parse(value) : value;
    return Array.isArray(list) ? list.filter((row) => typeof row === 'object' && row !== null) : [];
  } catch {
    return [];
  }
}

/** The mods that players need to join. The others run only on the server. */
export const modsForPlayers = ({
  required_mods: mods,
}: Partial<Pick<CloudServerRow, 'required_mods'>>): readonly RequiredModRow[] =>
  parseRequiredMods(mods).filter(isForPlayers);

/**
 * The author's version number. Many rows contain only the catalogue's id; the file name is then more helpful.
 */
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
