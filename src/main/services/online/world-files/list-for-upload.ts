import { join } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { replaceFile } from '#node/safe-file';
import { detectReplacedFiles } from './known-files';
import { serializeLedger } from './ledger';
import { type ListOptions, type LocalWorld, listWorld, statLocalFile } from './local-world';
import { fileNameKeyFor, LEDGER } from './names';
import type { IsSharedFile } from './rules';
import { filterInSteps, runInSteps } from './steps';
import type { WorldNoteFile } from './world-note';

/** While the game saves a file, its name is missing for a moment. */
const SAVE_WAIT_MS = 100;
/** The game may be saving again at the next check. */
const MAX_CHECKS = 3;

/**
 * Lists a folder for an upload. Missing files are checked again, because the upload deletes them for all members. Prepared
 * files that the user edited or deleted are removed from the ledger, and are shared like any other file.
 */
export async function listForUpload(
  folder: string,
  isSharedFile: IsSharedFile,
  note: WorldNoteFile,
  options: ListOptions = {},
): Promise<LocalWorld> {
  const { files: expected = {} } = await note.read();
  const listed = await listWorld(folder, isSharedFile, options);
  const files = new Map(listed.files);
  const isMissing = (path: string) => path !== LEDGER && isSharedFile(path) && !files.has(path);
  let missing = await runInSteps(filterInSteps(Object.keys(expected), isMissing));
  if (missing.length > 0) {
    const nameOf = fileNameKeyFor(process.platform);
    const present = new Set(Array.from(files.keys(), nameOf));
    missing = missing.filter((path) => !present.has(nameOf(path))); // the others have only a new spelling
  }
  for (let check = 1; check <= MAX_CHECKS && missing.length > 0; check++) {
    await abortableSleep(SAVE_WAIT_MS, options.signal);
    for (const path of missing) {
      const localFile = await statLocalFile(folder, path);
      if (localFile) files.set(path, localFile);
    }
    missing = missing.filter(isMissing);
  }
  const replaced = await detectReplacedFiles(folder, note, files, options.signal);
  for (const [path, file] of replaced) files.set(path, file);
  const { ledger } = listed;
  if (!ledger) return { ...listed, files };
  const paths = new Set(
    [...ledger.paths].filter((path) => {
      const ms = files.get(path)?.ms;
      return !isSharedFile(path) || (ms !== undefined && ms <= ledger.baselineMs);
    }),
  );
  if (paths.size === ledger.paths.size) return { ...listed, files };
  const left = { ...ledger, paths };
  await replaceFile(join(folder, LEDGER), serializeLedger(left));
  const file = await statLocalFile(folder, LEDGER);
  if (file) files.set(LEDGER, file);
  return { ...listed, files, ledger: left };
}
