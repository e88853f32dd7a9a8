import { join } from 'node:path';
import { exists } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { safeWorldFolderName } from '#node/world-folder-name';
import type { StoredServer } from '#shared/types/server-record';
import type { CloudWorld } from './cloud-world';
import { type Ledger, ledgerText } from './ledger';
import { type LocalFile, type LocalWorld, listWorld } from './local-world';
import { isPlainPath, LEDGER } from './names';
import { sharedFilesOf } from './rules';
import { stampUnchanged } from './stamp';

/** Folders that a pack fills. */
const PACK_CONTENT = ['mods/', 'config/', 'defaultconfigs/', 'kubejs/', 'resourcepacks/', 'shaderpacks/'];

export interface PreparedServer
  extends Pick<
    StoredServer,
    'serverType' | 'worldName' | 'isImportedWorld' | 'required_mods' | 'selectedPlugins'
  > {
  /** Paths of files that the user has brought along. */
  readonly ownFiles?: readonly string[];
}

/** Chooses what no preparation on another computer could make, and what therefore travels through the cloud. */
export function ownContentOf(server: PreparedServer): (path: string) => boolean {
  const { worldName, isImportedWorld, required_mods = [], ownFiles = [] } = server;
  const world = safeWorldFolderName(worldName);
  const pack = required_mods.find(({ type }) => /^modpack$/i.test(type));
  const isFromCatalogue = !/^local$/i.test(pack?.source ?? '') && Boolean(pack?.versionId ?? pack?.fileID);
  // Any file can come from a pack that lies on this computer alone.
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
 * Lists what a preparation has just made, before the first start adds to it. A ledger that is there stays: others have
 * it already.
 */
export async function establishLedger(folder: string, server: PreparedServer): Promise<Ledger> {
  const { files, ledger } = await listWorld(folder, sharedFilesOf(server));
  if (ledger) return ledger;
  const isOwn = ownContentOf(server);
  const now = Date.now();
  const prepared = [...files].filter(([path]) => !isOwn(path));
  // An archive can hold dates of the future. A later edit would look older than they.
  await stampUnchanged(
    folder,
    prepared.filter(([, { ms }]) => ms > now),
    now,
  );
  const made = { baselineMs: now + 1, paths: new Set(prepared.map(([path]) => path)) };
  await replaceFile(join(folder, LEDGER), ledgerText(made));
  return made;
}

/** Prepared files that are not there, and that only another preparation brings back: nobody has them in the cloud. */
export const missingPrepared = ({ ledger, files }: LocalWorld, cloud: CloudWorld): readonly string[] =>
  [...(ledger?.paths ?? [])].filter((path) => !files.has(path) && !cloud.files.has(path));

/** After such a preparation: what it has written counts as prepared, and what the user had edited before stays edited. */
export async function markRepaired(before: LocalWorld, after: LocalWorld): Promise<void> {
  const { ledger } = before;
  if (!ledger) return;
  const isEdited = (file: LocalFile | undefined) => file !== undefined && file.ms > ledger.baselineMs;
  const written = [...after.files].filter(
    ([path]) => ledger.paths.has(path) && !isEdited(before.files.get(path)),
  );
  await stampUnchanged(after.folder, written, ledger.baselineMs);
}

/**
 * Where the world of a server lies, if there is one. A preparation on a computer that has it must take it as the world to
 * keep; a Bedrock world without its database is none.
 */
export async function findWorldFolder(
  folder: string,
  levelName: string,
  isBedrock: boolean,
): Promise<string | undefined> {
  if (!isPlainPath(levelName)) return undefined; // the settings may come from somebody else
  const place = isBedrock ? join(folder, 'worlds', levelName) : join(folder, levelName);
  const parts = isBedrock ? ['level.dat', 'db'] : ['level.dat'];
  const found = await Promise.all(parts.map((part) => exists(join(place, part))));
  return found.every(Boolean) ? place : undefined;
}
