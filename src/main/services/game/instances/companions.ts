import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { FABRIC_API } from '#shared/rules/loader-apis';
import { modrinthCatalogue } from '../../content/catalogues';
import { type ModsWanted, resolveRequiredModrinthMod } from './found-jars';
import { type NeededJar, placeJars, removePlaced } from './placed-jars';

const NOTE = 'vezorivarive-companion-mods.json';

/** The loaders for which the mod is made with which a game finds its way to a friend's computer. */
const LOADERS = ['fabric', 'forge', 'neoforge'];

export const canJoinPeers = (loader: string): boolean =>
  services().peerModProject !== '' && LOADERS.includes(loader);

/** How a key ends that was made for this game. */
const gameOf = ({ gameVersion, loader }: ModsWanted): string => `|${gameVersion}|${loader}`;

/** The newest build for exactly this version of the game, or the one that is there while Modrinth cannot be asked. */
async function newest(id: string, name: string, wanted: ModsWanted): Promise<NeededJar> {
  const { gameVersion, loader } = wanted;
  const file = await modrinthCatalogue.choose({ projectId: id }, { gameVersion, loader, isExact: true });
  const version = file?.versionId;
  const row = { type: 'mod', source: 'modrinth', id, name, fileName: file?.fileName ?? '' };
  return {
    key: `${id}${gameOf(wanted)}`,
    version,
    async find(signal) {
      if (!version)
        throw new FailureError('clientModWithoutVersions', { project: name, version: gameVersion, loader });
      return resolveRequiredModrinthMod({ ...row, modVersion: version }, wanted, signal);
    },
  };
}

/** Puts into an instance what a game needs to join a friend's computer directly. */
export async function prepareP2PMod(
  instanceDir: string,
  wanted: ModsWanted,
  signal: AbortSignal,
): Promise<void> {
  const needs = await Promise.all([
    newest(services().peerModProject, 'vezorivarivemod', wanted),
    ...(wanted.loader === 'fabric' ? [newest(FABRIC_API.projectId, FABRIC_API.modId, wanted)] : []),
  ]);
  await placeJars(needs, { instanceDir, noteName: NOTE, kept: new Set(), signal });
}

/** Takes back what was put there for another version of the game, which would not start with it. */
export const removeOldCompanions = (
  instanceDir: string,
  wanted: ModsWanted,
  signal: AbortSignal,
): Promise<void> =>
  removePlaced((key) => key.endsWith(gameOf(wanted)), { instanceDir, noteName: NOTE, signal });
