import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { FABRIC_API } from '#shared/rules/loader-apis';
import { modrinthCatalogue } from '../../content/catalogues';
import { type ModsWanted, resolveRequiredModrinthMod } from './found-jars';
import { installJars, type NeededJar, removeInstalledJars } from './install-jars';

const RECORD_NAME = 'vezorivarive-companion-mods.json';

/** The loaders that the peer-to-peer mod supports. */
const LOADERS = ['fabric', 'forge', 'neoforge'];

export const canJoinPeers = (loader: string): boolean =>
  services().peerModProject !== '' && LOADERS.includes(loader);

/** The ending of keys for this game version and loader. */
const getGameSuffix = ({ gameVersion, loader }: ModsWanted): string => `|${gameVersion}|${loader}`;

/** The newest build for exactly this game version. If Modrinth does not answer, the installed build stays. */
async function findNewest(id: string, name: string, wanted: ModsWanted): Promise<NeededJar> {
  const { gameVersion, loader } = wanted;
  const file = await modrinthCatalogue.choose({ projectId: id }, { gameVersion, loader, isExact: true });
  const version = file?.versionId;
  const row = { type: 'mod', source: 'modrinth', id, name, fileName: file?.fileName ?? '' };
  return {
    key: `${id}${getGameSuffix(wanted)}`,
    version,
    async find(signal) {
      if (!version)
        throw new FailureError('clientModWithoutVersions', { project: name, version: gameVersion, loader });
      return resolveRequiredModrinthMod({ ...row, modVersion: version }, wanted, signal);
    },
  };
}

/** Installs the mods that a game needs to join a friend's computer directly. */
export async function prepareP2PMod(
  instanceDir: string,
  wanted: ModsWanted,
  signal: AbortSignal,
): Promise<void> {
  const needs = await Promise.all([
    findNewest(services().peerModProject, 'vezorivarivemod', wanted),
    ...(wanted.loader === 'fabric' ? [findNewest(FABRIC_API.projectId, FABRIC_API.modId, wanted)] : []),
  ]);
  await installJars(needs, { instanceDir, recordName: RECORD_NAME, kept: new Set(), signal });
}

/** Removes these mods if they were installed for another game version, because the game would not start with them. */
export const removeOldPeerMods = (
  instanceDir: string,
  wanted: ModsWanted,
  signal: AbortSignal,
): Promise<void> =>
  removeInstalledJars((key) => key.endsWith(getGameSuffix(wanted)), {
    instanceDir,
    recordName: RECORD_NAME,
    signal,
  });
