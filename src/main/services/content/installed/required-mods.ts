import { abortable } from '#node/cancellation';
import { messageOf } from '#node/errors';
import type { RequiredModRow } from '#shared/types/server-record';
import { getServerRecord, updateServerInList } from '../../servers/list';
import { completePackRows } from './pack-files';

/** CurseForge may take its time, and what the record says is worth an answer without it. */
const PACK_LOOKUP_MS = 15_000;

/** What a server runs and its players need, with the pack for the players where CurseForge knows one. */
export async function getRequiredClientMods(serverId: string): Promise<readonly RequiredModRow[]> {
  if (!(await getServerRecord(serverId))?.required_mods) return [];
  const patience = AbortSignal.timeout(PACK_LOOKUP_MS);
  await abortable(completePackRows(serverId), patience).catch((error) =>
    console.warn('[Mods] The pack for players stays as the server names it:', messageOf(error)),
  );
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
