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
import { type NeededJar, placeJars } from './placed-jars';

/** Which mods a server asks of its players. */
const isForPlayers = ({ type, modScope }: RequiredModRow): boolean =>
  type !== 'modpack' && modScope !== 'server';

/** What decides which file a row means. */
const keyOf = (
  { source, id, fileID, versionId, modVersion, mcVersion, fileName }: RequiredModRow,
  wanted: ModsWanted,
) =>
  [source, id, fileID, modVersion ?? versionId, fileName, mcVersion || wanted.gameVersion, wanted.loader]
    .map((part) => part ?? '')
    .join('|');

/** Puts the mods that a server asks for into its instance. `kept` are the jars of its modpack. */
export async function prepareInstanceMods(
  rows: readonly RequiredModRow[],
  instanceDir: string,
  wanted: ModsWanted,
  kept: ReadonlySet<string>,
  signal: AbortSignal,
): Promise<void> {
  const mods = rows.filter(isForPlayers);
  let records: ReturnType<typeof fetchCfFiles> | undefined;
  const fetchRecords = () => {
    records ??= fetchCfFiles(mods.flatMap((row) => curseForgeFileId(row) ?? []));
    return records;
  };
  const needs = mods.map((row): NeededJar => {
    const fileId = curseForgeFileId(row);
    return {
      key: keyOf(row, wanted),
      async find(ended) {
        if (isModrinthSource(row.source)) return resolveRequiredModrinthMod(row, wanted, ended);
        const found = fileId && (await findCurseForgeMod(row, fileId, fetchRecords, ended));
        return found || findOwnJar(row, wanted);
      },
    };
  });
  const unique = new Map(needs.map((need) => [need.key, need]));
  const noteName = 'vezorivarive-required-mods.json';
  await placeJars([...unique.values()], { instanceDir, noteName, kept, signal });
}
