/*
 * Decides whether a picked file is usable as a modpack and gives its name, plus the Minecraft
 * version if an index states it. A .mrpack file and a .zip with an index need a valid index, while
 * other .zip files only have to look like a server pack. The first failed check throws, so the
 * caller gets exactly one reason. The ZIP is closed whether or not the checks succeed.
 */
import { basename, extname, posix, win32 } from 'node:path';
import { findPackIndex } from '#node/pack-index';
import { ZipReader } from '#node/zip-reader';
import type { PackFile } from '#shared/types/contract/content/packs';
import { text } from '../../../texts';
import { segmentsOf, withoutWrappers } from './wrapper-folders';

const INDEX = 'modrinth.index.json';
const REQUIRED_FIELDS = ['formatVersion', 'game', 'versionId', 'name', 'files'];

type Fields = Readonly<Record<string, unknown>>;

/**
 * typeof gives "object" for null and for lists as well, so both are excluded here. An index of []
 * is therefore refused although it is valid JSON.
 */
const isFields = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

function parseIndex(content: string): Fields {
  let index: unknown;
  try {
    index = JSON.parse(content);
  } catch (cause) {
    throw new Error(`Invalid ${INDEX} JSON`, { cause });
  }
  if (!isFields(index)) throw new Error(`${INDEX} not found or invalid`);
  return index;
}

/** Whether a path stays inside the server's folder, because modpacks are untrusted. */
const staysInside = (file: unknown): boolean =>
  isFields(file) &&
  typeof file.path === 'string' &&
  !posix.isAbsolute(file.path) &&
  !win32.isAbsolute(file.path) &&
  !segmentsOf(file.path).includes('..');

/** Checks the index of a modpack, and throws the first problem. */
function checkIndex(content: string): Pick<PackFile, 'name' | 'minecraftVersion'> {
  const index = parseIndex(content);
  // Only the presence of the fields is checked, so a null value passes here. The checks below look
  // at the values of some of them, but not at versionId or name.
  const missing = REQUIRED_FIELDS.find((field) => !(field in index));
  if (missing) throw new Error(`Missing required field: ${missing}`);
  const { formatVersion, game, name, files, dependencies } = index;
  // The comparison is strict, so the text "1" is refused like any other version.
  if (formatVersion !== 1) throw new Error('Unsupported formatVersion');
  if (game !== 'minecraft') throw new Error('Not a Minecraft modpack');
  if (!Array.isArray(files)) throw new Error('Invalid files array');
  if (!isFields(dependencies)) throw new Error('Missing dependencies object with Minecraft version');
  const { minecraft } = dependencies;
  if (typeof minecraft !== 'string' || minecraft === '') {
    throw new Error('Missing or invalid Minecraft version in dependencies');
  }
  // Must follow the check that files is a list. An empty list passes, and a single entry such as
  // mods/../../a refuses the whole pack.
  if (!files.every(staysInside)) throw new Error('Invalid file path in files array');
  // The name may be of any JSON type, so it is converted to text.
  return { name: String(name), minecraftVersion: minecraft };
}

async function checkModrinthPack(zip: ZipReader): Promise<Pick<PackFile, 'name' | 'minecraftVersion'>> {
  const entry = findPackIndex(zip);
  if (!entry) throw new Error(text('main.fileDialog.modrinthIndexNotFound'));
  return checkIndex((await zip.read(entry)).toString());
}

function checkServerPack(zip: ZipReader): void {
  // Lower case makes folders such as Mods and Config count too.
  const paths = zip.entries.map(({ path }) => segmentsOf(path.toLowerCase()));
  // Folders around the whole pack are removed first, so Gates/Mods/a.jar counts as mods/a.jar.
  const hasContent = withoutWrappers(paths).paths.some(([first]) => first === 'mods' || first === 'config');
  // These paths keep their outer folders. server.properties therefore counts only at the top of
  // the ZIP, while a script counts at any depth: inner/server.properties fails and Gates/run.sh
  // passes.
  const hasServerFile = paths.some((path) => /^server\.properties$|\.(?:bat|sh)$/.test(path.join('/')));
  if (hasContent || hasServerFile) return;
  throw new Error(
    'Zip does not look like a server pack (expected mods/, config/, server.properties, or a start script)',
  );
}

/** Checks whether a file is a usable modpack, and reads its name without unpacking it. */
export async function checkPackFile(path: string): Promise<PackFile> {
  const kind = extname(path).toLowerCase();
  if (kind !== '.mrpack' && kind !== '.zip') throw new Error('Unsupported file type selected');
  const zip = await ZipReader.open(path);
  try {
    // A .mrpack file goes this way even without an index, so that the error names the missing
    // index and not a missing server pack.
    if (kind === '.mrpack' || findPackIndex(zip)) return { path, ...(await checkModrinthPack(zip)) };
    checkServerPack(zip);
    return { path, name: basename(path, '.zip') };
  } finally {
    await zip.close();
  }
}
