import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { PACK_OF_PLAYERS } from '#node/pack-index';
import { replaceWithCopy } from '#node/safe-file';
import { ZipReader } from '#node/zip-reader';
import type { RequiredModRow } from '#shared/types/server-record';
import { segmentsOf, withoutWrappers } from '../../content/packs';
import { curseForgeContent } from './curseforge-pack';
import { isModrinthSource, type ModsWanted } from './found-jars';
import { modrinthContent } from './modrinth-pack';
import { archivesIn } from './pack-content';
import type { ClientPack } from './pack-kind';
import { type PackRecordName, readPackRecord } from './pack-record';

/*
 * Packs that no catalogue has: the server was created from a file. That file is kept beside the server for the
 * owner's own game. Other players put their copy into their instance.
 */

const RECORD_NAMES: readonly PackRecordName[] = ['modrinth.index.json', 'manifest.json'];

const getStoredPackPath = (serverPath: string): string => join(serverPath, PACK_OF_PLAYERS);

/** The folders that players need from an archive of a whole server. */
const PLAYER_FOLDERS = /^(?:mods|config|defaultconfigs|kubejs|scripts|resourcepacks|shaderpacks)\//;

type Content = Pick<ClientPack, 'recordName' | 'record' | 'filesOf' | 'overridesOf'>;

const contentFor = (recordName: PackRecordName, game: ModsWanted): Content => ({
  recordName,
  ...(recordName === 'manifest.json' ? curseForgeContent(game) : modrinthContent),
});

/** What an archive contains for players: a list of files, or the mods themselves. Undefined if it is not a pack. */
async function readPackContent(archive: string, game: ModsWanted): Promise<Content | undefined> {
  const zip = await ZipReader.open(archive).catch(() => undefined);
  if (!zip) return undefined;
  try {
    const { wrappers } = withoutWrappers(zip.entries.map(({ path }) => segmentsOf(path)));
    const innerPath = (path: string) => segmentsOf(path).slice(wrappers).join('/');
    for (const name of RECORD_NAMES) {
      const entry = zip.entries.find(({ path }) => innerPath(path) === name);
      const text = entry && (await zip.read(entry)).toString('utf8').replace(/^\uFEFF/, '');
      const record = Object(JSON.parse(text || '{}'));
      // Some tools for server packs list the paths in the archive instead.
      if (!Array.isArray(record.files) || record.files.some((file: unknown) => typeof file === 'string'))
        continue;
      const content = contentFor(name, game);
      const places = content.overridesOf(record);
      return {
        ...content,
        record,
        overridesOf: () => places.map((place) => (path) => place(innerPath(path))),
      };
    }
    const placing = (path: string) => {
      const inner = innerPath(path);
      return PLAYER_FOLDERS.test(inner) ? inner : undefined;
    };
    const hasMods = zip.entries.some(({ path }) => /^mods\/.+\.jar$/i.test(placing(path) ?? ''));
    if (!hasMods) return undefined;
    const record = { files: [] };
    return { ...contentFor('modrinth.index.json', game), record, overridesOf: () => [placing] };
  } catch {
    return undefined;
  } finally {
    await zip.close();
  }
}

/** Stores the file that a new server was created from. */
export const keepPackOfPlayers = (serverPath: string, archive: string, signal: AbortSignal): Promise<void> =>
  replaceWithCopy(getStoredPackPath(serverPath), archive, { signal });

/** The player's copy of the pack: a file, or already unpacked in the instance. */
export async function packOfFile(
  { name, source }: RequiredModRow,
  instanceDir: string,
  game: ModsWanted,
): Promise<ClientPack> {
  const fetchArchive = async () => {
    throw new FailureError('packDamaged');
  };
  const kept = game.serverPath ? [getStoredPackPath(game.serverPath)] : [];
  for (const archive of [...kept, ...(await archivesIn(instanceDir))]) {
    const content = await readPackContent(archive, game);
    if (!content) continue;
    const { size, mtimeMs } = await stat(archive);
    return { ...content, id: `file ${size} ${mtimeMs}`, archive, fetchArchive };
  }
  for (const recordName of RECORD_NAMES) {
    const record = await readPackRecord(instanceDir, recordName);
    const id = record?.vezorivarivePack?.id ?? 'unpacked by the player';
    if (record) return { ...contentFor(recordName, game), id, fetchArchive };
  }
  if (isModrinthSource(source)) throw new FailureError('clientPackWithoutIds');
  throw new FailureError('clientPackOfFile', { server: game.serverName, name, folder: instanceDir });
}
