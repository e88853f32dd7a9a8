import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { exists } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { safeWorldFolderName } from '#node/world-folder-name';
import { keyOf, packVersionOf, serverPackOf } from '#shared/rules/installed-content';
import type { StoredServer } from '#shared/types/server-record';
import type { CloudWorld } from './cloud-world';
import { stampUnchanged } from './file-times';
import { type Ledger, serializeLedger } from './ledger';
import { isSameFile, type LocalFile, type LocalWorld, listWorld } from './local-world';
import { isPackContent, isSafePath, LEDGER, PACK_CONTENT } from './names';
import { sharedFilesOf } from './rules';
import type { WorldNoteFile } from './world-note';

interface PreparedServer
  extends Pick<
    StoredServer,
    'serverType' | 'worldName' | 'isImportedWorld' | 'required_mods' | 'selectedPlugins'
  > {
  /** Paths of files that the user added. */
  readonly ownFiles?: readonly string[];
}

/** Chooses the files that a preparation on another computer cannot create, and that must be uploaded. */
export function uploadedContentOf(server: PreparedServer): (path: string) => boolean {
  const { worldName, isImportedWorld, required_mods = [], ownFiles = [] } = server;
  const world = safeWorldFolderName(worldName);
  const pack = serverPackOf(required_mods);
  const isFromCatalogue = pack && keyOf(pack).source !== 'local' && packVersionOf(pack) !== undefined;
  // Only this computer has the modpack, and any file can come from it.
  if (pack && !isFromCatalogue) return () => true;
  const folders = [
    'plugins/',
    ...(pack ? [] : PACK_CONTENT),
    ...(isImportedWorld ? ['', '_nether', '_the_end'].map((suffix) => `${world}${suffix}/`) : []),
    ...(isImportedWorld ? [`worlds/${world}/`] : []),
  ];
  const files = new Set([
    ...ownFiles,
    ...required_mods.flatMap((row) => (row === pack ? [] : `mods/${row.fileName}`)),
  ]);
  return (path) => files.has(path) || folders.some((folder) => path.startsWith(folder));
}

/**
 * Records the files of a finished preparation, before the first start of the game adds more. An existing ledger stays,
 * because other members have it already.
 */
export async function establishLedger(folder: string, server: PreparedServer): Promise<Ledger> {
  const { files, ledger } = await listWorld(folder, sharedFilesOf(server));
  if (ledger) return ledger;
  const isOwn = uploadedContentOf(server);
  const now = Date.now();
  const prepared = [...files].filter(([path]) => !isOwn(path));
  // Archives can contain future dates, and a later edit would look older.
  await stampUnchanged(
    folder,
    prepared.filter(([, { ms }]) => ms > now),
    now,
  );
  const made = { baselineMs: now + 1, paths: new Set(prepared.map(([path]) => path)) };
  await replaceFile(join(folder, LEDGER), serializeLedger(made));
  return made;
}

/** Missing files that only a new preparation can restore, because they are not in the cloud. */
export const missingPreparedFiles = ({ ledger, files }: LocalWorld, cloud: CloudWorld): readonly string[] =>
  [...(ledger?.paths ?? [])].filter((path) => !files.has(path) && !cloud.files.has(path));

/** Notes which files a preparation has created, because all others in the folder are the user's. */
export async function noteMadeFiles(
  note: WorldNoteFile,
  before: LocalWorld,
  after: LocalWorld,
): Promise<void> {
  const created = [...after.files].filter(([path, file]) => !isSameFile(before.files.get(path), file));
  const made = Object.fromEntries(created.map(([path, { ms }]) => [path, ms]));
  await note.update((stored) => ({ ...stored, made: { ...stored.made, ...made } }));
}

/**
 * After a new preparation its files count as prepared, except those that the user had edited before. Files of the modpack
 * that a member has deleted are deleted again.
 */
export async function markPreparedAgain(
  before: LocalWorld,
  after: LocalWorld,
  cloud: CloudWorld,
): Promise<void> {
  const { ledger } = before;
  if (!ledger) return;
  const isEdited = (file: LocalFile | undefined) => file !== undefined && file.ms > ledger.baselineMs;
  const written = [...after.files].filter(
    ([path]) => ledger.paths.has(path) && !isEdited(before.files.get(path)),
  );
  await stampUnchanged(after.folder, written, ledger.baselineMs);
  for (const path of after.files.keys()) {
    const isShared = ledger.paths.has(path) || cloud.files.has(path);
    if (isPackContent(path) && !isShared && !before.files.has(path)) await rm(join(after.folder, path));
  }
}

/**
 * Finds the folder of an existing world, which a preparation must keep. A Bedrock world without its database does not
 * count.
 */
export async function findWorldFolder(
  folder: string,
  levelName: string,
  isBedrock: boolean,
): Promise<string | undefined> {
  if (!isSafePath(levelName)) return undefined; // another member may have chosen this name
  const place = isBedrock ? join(folder, 'worlds', levelName) : join(folder, levelName);
  const parts = isBedrock ? ['level.dat', 'db'] : ['level.dat'];
  const isPresent = await Promise.all(parts.map((part) => exists(join(place, part))));
  return isPresent.every(Boolean) ? place : undefined;
}
