import type { RequiredModRow } from '#shared/types/server-record';
import { getServerRecord, updateServerInList } from '../../servers/list';
import { completePackRows, inGoodTime } from './pack-files';

/** What a server runs and its players need, with the pack for the players where CurseForge knows one. */
export async function getRequiredClientMods(serverId: string): Promise<readonly RequiredModRow[]> {
  if (!(await getServerRecord(serverId))?.required_mods) return [];
  await inGoodTime(completePackRows(serverId));
  return (await getServerRecord(serverId))?.required_mods ?? [];
}

const isRow = (row: unknown): boolean => typeof row === 'object' && row !== null;

/** Takes the place of the whole list. What is no longer on it leaves the server at its next start. */
export async function setRequiredClientMods(
  serverId: string,
  mods: readonly RequiredModRow[],
): Promise<void> {
  if (!Array.isArray(mods) || !mods.every(isRow)) throw new Error('mods array required');
  await updateServerInList(serverId, { required_mods: mods });
}
