/*
 * The game folders of this application: one for each server, with the mods that it asks of its players. What players put
 * there stays, and nothing of one server gets into the folder of another one or into the game's own.
 */
import { makeFolder } from '#node/places';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { RequiredModRow } from '#shared/types/server-record';
import { prepareClientPack, removeClientPack } from './client-pack';
import { removeOldCompanions } from './companions';
import type { ModsWanted } from './found-jars';
import { prepareInstanceMods } from './required-mods';

export { canJoinPeers, prepareP2PMod } from './companions';
export { clientInstanceDir, getMinecraftDir, getVezorIvariveDir } from './folders';
export type { ModsWanted } from './found-jars';
export { jarsIn } from './jar-names';
export { keepPackOfPlayers } from './pack-of-file';
export { readPackRecord } from './pack-record';

interface ClientMods extends ModsWanted {
  readonly instanceDir: string;
  readonly requiredMods: readonly RequiredModRow[];
}

/** Sees to it that an instance holds what its server asks for. Asks nobody while nothing has changed. */
export async function validateClientMods(
  { instanceDir, requiredMods, ...wanted }: ClientMods,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  onStage(stageOf('syncingClientMods'));
  await makeFolder(instanceDir);
  await removeOldCompanions(instanceDir, wanted, signal);
  const pack = requiredMods.find(({ type, modScope }) => type === 'modpack' && modScope !== 'server');
  const names = pack ? await prepareClientPack(pack, instanceDir, wanted, onStage, signal) : [];
  if (!pack) {
    await removeClientPack(instanceDir, 'modrinth.index.json');
    await removeClientPack(instanceDir, 'manifest.json');
  }
  await prepareInstanceMods(requiredMods, instanceDir, wanted, new Set(names), signal);
  onStage(stageOf('clientModsReady'));
}
