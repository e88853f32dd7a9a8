import { entryPath } from '#node/archive';

/** The list of what the preparation of a server makes on every computer alike. It travels like any other file. */
export const LEDGER = 'vezorivarive/file-change-history.jsonl';

const LEDGER_OBJECT = `${LEDGER}.gz`;
const BATCH_ARCHIVE = 'delta.zip';

/**
 * Whether a path leads to something in the folder on every system. Whoever can write to the cloud chooses these paths.
 */
export const isPlainPath = (path: string): boolean =>
  !/^[a-z]:|[\\\0]/i.test(path) && path.split('/').every((part) => !['', '.', '..'].includes(part));

/** The path of a file in the server folder that a name in the cloud stands for, if it stands for one. */
export function pathOfCloudName(name: string): string | undefined {
  const path = name.replaceAll('\\', '/').replace(/^\/+/, '');
  if (path === LEDGER_OBJECT) return LEDGER;
  return path !== BATCH_ARCHIVE && isPlainPath(path) ? path : undefined;
}

/** The name under which one version of a file is stored. */
export const objectNameOf = (path: string): string => `${path}.gz`;

/** The instant of a batch as the web API and the object storage write it. */
export const batchTimeOf = (ms: number): string => new Date(ms).toISOString().replace('Z', '+00:00');

export const objectKeyOf = (cloudServerId: string, path: string, ms: number): string =>
  `${cloudServerId}/${batchTimeOf(ms)}/${objectNameOf(path)}`;

/** Some batches lie in the storage as one ZIP archive. */
export const archiveKeyOf = (cloudServerId: string, ms: number): string =>
  `${cloudServerId}/${batchTimeOf(ms)}/${BATCH_ARCHIVE}`;

/** What a name, and a path in the folder of a server, may take on every system. */
const LONGEST_NAME = 255;
const LONGEST_PATH = 800;

/** Whether this system can store a file under its own name. */
export function isStorable(path: string, platform: NodeJS.Platform): boolean {
  const lengthOf = (text: string) => (platform === 'linux' ? Buffer.byteLength(text) : text.length);
  if (lengthOf(path) > LONGEST_PATH || path.split('/').some((name) => lengthOf(name) > LONGEST_NAME)) {
    return false;
  }
  try {
    return entryPath(path, platform) === path;
  } catch {
    return false;
  }
}

/** Windows and most Macs take names that differ only in their letter case for one. */
export const sameNameOn = (platform: NodeJS.Platform): ((path: string) => string) =>
  platform === 'win32' || platform === 'darwin'
    ? (path) => path.normalize('NFC').toLowerCase()
    : (path) => path;
