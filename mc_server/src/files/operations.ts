import { access, readdir, readFile, rm, utimes } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { extractZip as unpack } from '#node/archive';
import { throwIfAborted } from '#node/cancellation';
import { contentRoot } from '#node/content-root';
import { seconds } from '#node/durable';
import { moveInto } from '#node/folders/move-into';
import { replaceFile } from '#node/safe-file';
import { config } from '../configuration';
import { logDebug } from '../log';

/** Relative paths have forward slashes and no leading slash here. */
const normalizeRelPath = (path: string): string => path.replaceAll('\\', '/').replace(/^\/+/, '');

/** Every regular file below a folder. An unreadable folder counts as empty. */
export async function listFilesRecursive(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const files: string[] = [];
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) files.push(...(await listFilesRecursive(path)));
    else if (entry.isFile()) files.push(path);
  }
  return files;
}

async function listFolder(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() }));
}

interface ExtractZipOptions {
  /** Skips up to two top-level folders that contain everything else. */
  readonly stripRedundantTopLevel?: boolean;
  /** Called with the relative path of every file after all are in place, one after another. */
  readonly onFile?: (relPath: string) => void | Promise<void>;
  readonly signal?: AbortSignal;
}

/**
 * Extracts an archive over the contents of a folder. With `stripRedundantTopLevel`, a damaged archive changes
 * nothing.
 */
export async function extractZip(
  zipPath: string,
  targetDir: string,
  { stripRedundantTopLevel = true, onFile, signal }: ExtractZipOptions = {},
): Promise<void> {
  if (!stripRedundantTopLevel) return unpack(zipPath, targetDir, { signal });
  const scratch = join(targetDir, '.unpacking'); // left by a killed service; removed with the folder or by the next extraction
  let files: string[];
  try {
    await rm(scratch, { recursive: true, force: true });
    await unpack(zipPath, scratch, { signal });
    const root = join(scratch, await contentRoot((inner) => listFolder(join(scratch, inner))));
    files = (await listFilesRecursive(root)).map((file) => normalizeRelPath(relative(root, file)));
    throwIfAborted(signal);
    await moveInto(root, targetDir);
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
  logDebug(
    `[HistoryDebug][extractZip] ${zipPath} -> ${targetDir}: ${files.length} files`,
    files.slice(0, 25),
  );
  for (const file of files) await onFile?.(file);
}

/** Whole milliseconds, as file systems and ledgers store them, or undefined. */
const floorMtimeMs = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? Math.floor(value) : undefined;

export function sameMtimeMs(a: unknown, b: unknown): boolean {
  const time = floorMtimeMs(a);
  return time !== undefined && time === floorMtimeMs(b);
}

interface FileWrite {
  readonly relPath: string;
  readonly mtimeMs: number;
}

/**
 * Sets the modification time of a file that the service has written, from which an upload of a shared world recognises
 * changed files. Returns that time.
 */
export async function recordFileWrite(write: {
  readonly relPath: string;
  readonly mtimeMs?: number;
}): Promise<FileWrite> {
  const relPath = normalizeRelPath(write.relPath);
  const mtimeMs = floorMtimeMs(write.mtimeMs) ?? Date.now();
  const time = seconds(mtimeMs);
  await utimes(join(config().serverDir, relPath), time, time).catch(() => {});
  return { relPath, mtimeMs };
}

/** One line of the ledger: the list of files that the preparation of a server has created. */
interface LedgerLine {
  readonly relPath?: unknown;
  readonly type?: unknown;
  readonly deleted?: unknown;
  readonly mtimeMs?: unknown;
}

/** The modification times in the ledger of a server folder. */
export async function readFileChangeHistory(serverDir: string): Promise<Map<string, number>> {
  const ledger = join(serverDir, 'vezorivarive', 'file-change-history.jsonl');
  const times = new Map<string, number>();
  for (const text of (await readFile(ledger, 'utf8').catch(() => '')).split('\n')) {
    let line: LedgerLine | null;
    try {
      line = JSON.parse(text);
    } catch {
      continue; // a blank line, or one that a crash cut off
    }
    const relPath = typeof line?.relPath === 'string' ? normalizeRelPath(line.relPath) : '';
    if (!line || relPath === '') continue;
    const time = floorMtimeMs(line.mtimeMs);
    if (line.type === 'delete' || line.deleted === true) times.delete(relPath);
    else if (time !== undefined) times.set(relPath, time);
  }
  return times;
}

/** Replaces a JSON file in an existing server folder as a whole. */
export async function writeJsonListFile(path: string, data: unknown): Promise<void> {
  await access(dirname(path));
  await replaceFile(path, JSON.stringify(data, null, 2));
}
