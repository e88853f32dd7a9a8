/*
 * The game folders of this application: one for each server, with the mods that the server requires. Files that
 * players add stay, and servers never share a folder with each other or with the official game.
 */
import { makeFolder } from '#node/paths';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { RequiredModRow } from '#shared/types/server-record';
import { findInstalledCurseForgePack, prepareClientPack } from './client-pack';
import type { ModsWanted } from './found-jars';
import { removeClientPack, removePrepared } from './pack-record';
import { removeOldPeerMods } from './peer-mods';
import { prepareInstanceMods } from './required-mods';

export { clientInstanceDir, getMinecraftDir, getVezorIvariveDir } from './folders';
export type { ModsWanted } from './found-jars';
export { jarsIn } from './jar-names';
export { keepPackOfPlayers } from './pack-of-file';
export { readPackRecord } from './pack-record';
export { canJoinPeers, prepareP2PMod } from './peer-mods';

interface ClientMods extends ModsWanted {
  readonly instanceDir: string;
  readonly requiredMods: readonly RequiredModRow[];
  /** Why it is unknown which file of the server's modpack is for players. The installed pack then stays. */
  readonly lookupFailure?: unknown;
}

/** Installs the mods that a server requires into its instance. Works offline when nothing has changed. */
export async function validateClientMods(
  { instanceDir, requiredMods, lookupFailure, ...game }: ClientMods,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  onStage(stageOf('syncingClientMods'));
  await makeFolder(instanceDir);
  await removeOldPeerMods(instanceDir, game, signal);
  const packs = requiredMods.filter(({ type, modScope }) => type === 'modpack' && modScope !== 'server');
  const pack = packs.find(({ modScope }) => modScope === 'client') ?? packs[0];
  const installed = lookupFailure ? await findInstalledCurseForgePack(instanceDir) : undefined;
  if (lookupFailure && !installed && !pack) throw lookupFailure;
  const names = installed ?? (pack ? await prepareClientPack(pack, instanceDir, game, onStage, signal) : []);
  if (!pack && !installed) {
    await removeClientPack(instanceDir, 'modrinth.index.json');
    await removeClientPack(instanceDir, 'manifest.json');
    await removePrepared(instanceDir);
  }
  await prepareInstanceMods(requiredMods, instanceDir, game, new Set(names), signal);
  onStage(stageOf('clientModsReady'));
}
