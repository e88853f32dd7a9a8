import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { replaceWithCopy } from '#node/safe-file';
import { ZipReader } from '#node/zip-reader';
import type { RequiredModRow } from '#shared/types/server-record';
import { curseForgeContent } from './curseforge-pack';
import { isModrinthSource, type ModsWanted } from './found-jars';
import { modrinthContent } from './modrinth-pack';
import type { ClientPack } from './pack-kind';
import { type PackRecordName, readPackRecord } from './pack-record';

/*
 * Packs that no catalogue has: the owner of the server has made it from a file. That file is kept beside the server for the
 * owner's own game, and other players put theirs into their instance.
 */

const RECORD_NAMES: readonly PackRecordName[] = ['modrinth.index.json', 'manifest.json'];

const keptPack = (serverPath: string): string => join(serverPath, '.vezorivarive', 'modpack-of-players.zip');

/** What an archive has for players, by the name of its list; undefined for one that only a server can be made from. */
async function recordNameIn(archive: string): Promise<PackRecordName | undefined> {
  const zip = await ZipReader.open(archive).catch(() => undefined);
  if (!zip) return undefined;
  try {
    for (const name of RECORD_NAMES) {
      const entry = zip.entries.find(({ path }) => path === name);
      const text = entry && (await zip.read(entry)).toString('utf8').replace(/^\uFEFF/, '');
      if (text && Array.isArray(Object(JSON.parse(text)).files)) return name;
    }
    return undefined;
  } catch {
    return undefined;
  } finally {
    await zip.close();
  }
}

/** Keeps the file that a new server was made from, as far as players can use it. */
export async function keepPackOfPlayers(
  serverPath: string,
  archive: string,
  signal: AbortSignal,
): Promise<void> {
  if (await recordNameIn(archive)) await replaceWithCopy(keptPack(serverPath), archive, { signal });
}

async function archivesIn(folder: string): Promise<readonly string[]> {
  const names = await readdir(folder).catch(() => []);
  return names.filter((name) => /\.(?:mrpack|zip)$/i.test(name)).map((name) => join(folder, name));
}

/** The pack as the player has it: as a file, or already unpacked in the instance. */
export async function packOfFile(
  { name, source }: RequiredModRow,
  instanceDir: string,
  wanted: ModsWanted,
): Promise<ClientPack> {
  const ofKind = (recordName: PackRecordName) => ({
    recordName,
    ...(recordName === 'manifest.json' ? curseForgeContent(wanted) : modrinthContent),
    fetchArchive: async () => {
      throw new FailureError('packDamaged');
    },
  });
  const kept = wanted.serverPath ? [keptPack(wanted.serverPath)] : [];
  for (const archive of [...kept, ...(await archivesIn(instanceDir))]) {
    const recordName = await recordNameIn(archive);
    if (!recordName) continue;
    const { size, mtimeMs } = await stat(archive);
    return { ...ofKind(recordName), id: `file ${size} ${mtimeMs}`, archive };
  }
  for (const recordName of RECORD_NAMES) {
    const record = await readPackRecord(instanceDir, recordName);
    if (record) return { ...ofKind(recordName), id: record.vezorivarivePack?.id ?? 'unpacked by the player' };
  }
  if (isModrinthSource(source)) throw new FailureError('clientPackWithoutIds');
  throw new FailureError('clientPackOfFile', { server: wanted.serverName, name, folder: instanceDir });
}
