import type { RequiredModRow } from '#shared/types/server-record';
import { getServerRecord, updateServerInList } from '../../servers/list';
import { completePackRows, withinTimeLimit } from './pack-files';

/** The mods of a server and its players, with the modpack file for players if CurseForge has one. */
export async function getRequiredClientMods(serverId: string): Promise<readonly RequiredModRow[]> {
  if (!(await getServerRecord(serverId))?.required_mods) return [];
  await withinTimeLimit(completePackRows(serverId));
  return (await getServerRecord(serverId))?.required_mods ?? [];
}

const isRow = (row: unknown): boolean => typeof row === 'object' && row !== null;

/** Replaces the whole list. The next start of the server deletes mods that are no longer in it. */
export async function setRequiredClientMods(
  serverId: string,
  mods: readonly RequiredModRow[],
): Promise<void> {
  if (!Array.isArray(mods) || !mods.every(isRow)) throw new Error('mods array required');
  await updateServerInList(serverId, { required_mods: mods });
}
