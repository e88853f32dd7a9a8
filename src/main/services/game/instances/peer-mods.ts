import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { services } from '#node/services';
import { FABRIC_API } from '#shared/rules/loader-apis';
import { modrinthCatalogue } from '../../content/catalogues';
import { allInstanceDirs } from './folders';
import { type ModsWanted, resolveRequiredModrinthMod } from './found-jars';
import { installJars, type NeededJar, readPlacedJar, removeInstalledJars } from './install-jars';

const RECORD_NAME = 'vezorivarive-companion-mods.json';

/** The loaders that the peer-to-peer mod supports. */
const LOADERS = ['fabric', 'forge', 'neoforge'];

export const canJoinPeers = (loader: string): boolean =>
  services().peerModProject !== '' && LOADERS.includes(loader);

/** The ending of keys for this game version and loader. */
const getGameSuffix = ({ gameVersion, loader }: ModsWanted): string => `|${gameVersion}|${loader}`;

/** The build that was last installed for another server. */
async function findInstalledElsewhere(key: string) {
  const records = (await allInstanceDirs()).map((folder) => join(folder, RECORD_NAME));
  const jars = await Promise.all(records.map((path) => readPlacedJar(path, key)));
  const newest = jars
    .filter((jar) => jar?.version && !jar.isOthers)
    .toSorted((one, other) => (other?.mtimeMs ?? 0) - (one?.mtimeMs ?? 0))[0];
  return newest && { versionId: newest.version, fileName: newest.file };
}

/** The newest build for exactly this game version. If Modrinth does not answer, an installed build is used. */
async function findNewest(id: string, name: string, game: ModsWanted): Promise<NeededJar> {
  const { gameVersion, loader } = game;
  const key = `${id}${getGameSuffix(game)}`;
  const chosen = modrinthCatalogue.choose({ projectId: id }, { gameVersion, loader, isExact: true });
  const file = await chosen.catch(() => undefined);
  return {
    key,
    version: file?.versionId,
    async find(signal) {
      const { versionId, fileName = '' } = file ?? (await findInstalledElsewhere(key)) ?? {};
      if (!versionId) {
        await chosen; // throws if Modrinth does not answer
        throw new FailureError('clientModWithoutVersions', { project: name, version: gameVersion, loader });
      }
      const row = { type: 'mod', source: 'modrinth', id, name, fileName, modVersion: versionId };
      return resolveRequiredModrinthMod(row, game, signal);
    },
  };
}

/** Installs the mods that a game needs to join a friend's computer directly. */
export async function prepareP2PMod(
  instanceDir: string,
  game: ModsWanted,
  signal: AbortSignal,
): Promise<void> {
  const needs = await Promise.all([
    findNewest(services().peerModProject, 'vezorivarivemod', game),
    ...(game.loader === 'fabric' ? [findNewest(FABRIC_API.projectId, FABRIC_API.modId, game)] : []),
  ]);
  await installJars(needs, { instanceDir, recordName: RECORD_NAME, kept: new Set(), signal });
}

/** Removes these mods if they were installed for another game version, because the game would not start with them. */
export const removeOldPeerMods = (
  instanceDir: string,
  game: ModsWanted,
  signal: AbortSignal,
): Promise<void> =>
  removeInstalledJars((key) => key.endsWith(getGameSuffix(game)), {
    instanceDir,
    recordName: RECORD_NAME,
    signal,
  });
