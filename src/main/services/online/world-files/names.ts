import { entryPath } from '#node/archive';
import { normalSpellingOf } from '#shared/rules/file-names';

/** The list of files that the preparation of a server creates on every computer. Members share it like any other file. */
export const LEDGER = 'vezorivarive/file-change-history.jsonl';

/** Folders that a modpack fills. */
export const PACK_CONTENT = [
  'mods/',
  'config/',
  'defaultconfigs/',
  'kubejs/',
  'resourcepacks/',
  'shaderpacks/',
] as const;
export const isPackContent = (path: string): boolean =>
  PACK_CONTENT.some((folder) => path.startsWith(folder));

/** The cloud can list the ledger under its own name, or under this name of its compressed copy. */
const LEDGER_OBJECT = `${LEDGER}.gz`;
const BATCH_ARCHIVE = 'delta.zip';

/** Whether a path stays inside the folder on every system. Other members choose these paths. */
export const isSafePath = (path: string): boolean => !/^[a-z]:|[\\\0]|(?:^|\/)\.{0,2}(?:\/|$)/i.test(path); // the last part finds "", "." and ".." between slashes

/** The path in the server folder for a file name in the cloud. Undefined for an archive or an unsafe path. */
export function pathOfCloudName(name: string): string | undefined {
  const path = name.replaceAll('\\', '/').replace(/^\/+/, '');
  if (path === LEDGER_OBJECT) return LEDGER;
  return path !== BATCH_ARCHIVE && isSafePath(path) ? path : undefined;
}

/** The name under which one version of a file is stored. */
export const objectNameOf = (path: string): string => `${path}.gz`;

/** The time of a batch in the format of the web API and the object storage. */
export const batchTimeOf = (ms: number): string => new Date(ms).toISOString().replace('Z', '+00:00');

export const objectKeyOf = (cloudServerId: string, path: string, ms: number): string =>
  `${cloudServerId}/${batchTimeOf(ms)}/${objectNameOf(path)}`;

/** The storage keeps some batches as one ZIP archive. */
export const archiveKeyOf = (cloudServerId: string, ms: number): string =>
  `${cloudServerId}/${batchTimeOf(ms)}/${BATCH_ARCHIVE}`;

/** Limits that hold on every system. A path is relative to the server folder. */
const MAX_NAME_LENGTH = 255;
const MAX_PATH_LENGTH = 800;

/** Whether this system can store a file under this path unchanged. */
export function isStorable(path: string, platform: NodeJS.Platform): boolean {
  const lengthOf = (text: string) => (platform === 'linux' ? Buffer.byteLength(text) : text.length);
  if (lengthOf(path) > MAX_PATH_LENGTH || path.split('/').some((name) => lengthOf(name) > MAX_NAME_LENGTH)) {
    return false;
  }
  try {
    return entryPath(path, platform) === path;
  } catch {
    return false;
  }
}

/** On Windows and most Macs, names that differ only in their spelling are the same file. */
export const fileNameKeyFor = (platform: NodeJS.Platform): ((path: string) => string) =>
  platform === 'win32' || platform === 'darwin' ? normalSpellingOf : (path) => path;
