import { isApiOfOtherGame } from '#shared/rules/loader-apis';
import type { RequiredModRow } from '#shared/types/server-record';
import { fetchCfFiles } from '../../content/catalogues';
import {
  curseForgeFileId,
  findCurseForgeMod,
  findOwnJar,
  isModrinthSource,
  type ModsWanted,
  resolveRequiredModrinthMod,
} from './found-jars';
import { installJars, type NeededJar } from './install-jars';

/** Whether players need the mod, and not only the server. */
const isModForPlayers = ({ type, modScope }: RequiredModRow): boolean =>
  type !== 'modpack' && modScope !== 'server';

/** The loader's API must match the game version: an older build would keep the game from starting. */
const fitting = (row: RequiredModRow, { gameVersion: mcVersion }: ModsWanted): RequiredModRow =>
  isApiOfOtherGame(row, mcVersion)
    ? { ...row, mcVersion, modVersion: 'latest', versionId: undefined, fileName: '' }
    : row;

/** The fields of a row that determine the file. */
const keyOf = (
  { source, id, fileID, versionId, modVersion, mcVersion, fileName }: RequiredModRow,
  game: ModsWanted,
) =>
  [source, id, fileID, modVersion ?? versionId, fileName, mcVersion || game.gameVersion, game.loader]
    .map((part) => part ?? '')
    .join('|');

/** Installs the mods that a server requires into its instance. `kept` are the jars of the server's modpack. */
export async function prepareInstanceMods(
  rows: readonly RequiredModRow[],
  instanceDir: string,
  game: ModsWanted,
  kept: ReadonlySet<string>,
  signal: AbortSignal,
): Promise<void> {
  const mods = rows.filter(isModForPlayers).map((row) => fitting(row, game));
  let records: ReturnType<typeof fetchCfFiles> | undefined;
  const fetchRecords = () => {
    records ??= fetchCfFiles(mods.flatMap((row) => curseForgeFileId(row) ?? []));
    return records;
  };
  const needs = mods.map((row): NeededJar => {
    const fileId = curseForgeFileId(row);
    return {
      key: keyOf(row, game),
      async find(ended) {
        if (isModrinthSource(row.source)) return resolveRequiredModrinthMod(row, game, ended);
        const jar = fileId && (await findCurseForgeMod(row, fileId, fetchRecords, game, ended));
        return jar || findOwnJar(row, game);
      },
    };
  });
  const unique = new Map(needs.map((need) => [need.key, need]));
  const recordName = 'vezorivarive-required-mods.json';
  await installJars([...unique.values()], { instanceDir, recordName, kept, signal });
}
