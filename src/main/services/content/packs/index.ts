/*
 * Answers requests to choose, analyse and validate modpacks, and turns errors into answers with a
 * message and failure details instead of rejecting. A local path passes a check of its extension
 * and of its first bytes before the ZIP is opened, and then the content decides between a Modrinth
 * index and a server pack. A pack from a catalogue skips these steps and is read from its remote
 * file. Both ways end with a folder name derived from the file name.
 */
import { open } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, parse } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { FailureError, failureOf, knownFailureOf } from '#node/failure';
import { findPackIndex } from '#node/pack-index';
import { ZipReader } from '#node/zip-reader';
import type { ChosenPack, PackAnalysis } from '#shared/types/contract/content/packs';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import type { Desktop } from '../../../shell';
import { text } from '../../../texts';
import { analyzeFoundPack } from './found-pack';
import { analyzeModrinthPack } from './modrinth-pack';
import { checkPackFile } from './pack-file';
import { analyzeServerPack } from './server-pack';

export { segmentsOf, withoutWrappers } from './wrapper-folders';

const EXTENSIONS = ['.mrpack', '.zip'];

/** The content decides about the kind, because browsers and users change the extension. */
async function read(zip: ZipReader, extension: string): Promise<PackAnalysis> {
  // The index is looked for first, so a .zip that contains one is read as a Modrinth pack even if
  // it also has server files.
  if (findPackIndex(zip)) return analyzeModrinthPack(zip);
  try {
    // The await is needed here, because without it a rejection would leave the function without
    // passing through the catch block.
    return await analyzeServerPack(zip);
  } catch (error) {
    // A .mrpack file promises an index, so its absence is reported instead of the absence of
    // server files. With only x.txt inside, a.mrpack gives packWithoutIndex; a .zip keeps the
    // original error.
    const isOther = knownFailureOf(error)?.code === 'packWithoutServer' && extension === '.mrpack';
    throw isOther ? new FailureError('packWithoutIndex') : error;
  }
}

/** The first bytes of archives that users rename, because only ZIP files can be chosen. */
const OTHER_ARCHIVES = { '7z': '377abcaf', RAR: '52617221', GZIP: '1f8b' };

async function checkKindOfArchive(path: string): Promise<void> {
  const file = await open(path);
  try {
    // Bytes beyond the end of a shorter file stay zero, so even an empty file can be compared
    // below.
    const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0);
    for (const [kind, start] of Object.entries(OTHER_ARCHIVES)) {
      // The starts differ in length, so only a prefix is compared: 1f8b0800 counts as GZIP after
      // two bytes.
      if (buffer.toString('hex').startsWith(start)) throw new FailureError('packOfOtherArchive', { kind });
    }
  } finally {
    await file.close();
  }
}

/** Reads the details of a modpack without unpacking it. */
async function analyze(path: string): Promise<PackAnalysis> {
  const extension = extname(path).toLowerCase();
  if (!EXTENSIONS.includes(extension)) throw new FailureError('packOfOtherKind');
  try {
    // Comes before the ZIP is opened, so that a renamed RAR file is reported by its kind and not
    // as damaged.
    await checkKindOfArchive(path);
    const zip = await ZipReader.open(path);
    try {
      // Without the await, the finally block would close the ZIP while it is still being read.
      return await read(zip, extension);
    } finally {
      await zip.close();
    }
  } catch (cause) {
    // Has to come before the general check for codes that start with E, which ENOENT would pass as
    // well.
    if (codeOf(cause) === 'ENOENT') throw new FailureError('packNotThere', { path }, { cause });
    // File system errors have a specific message already.
    if (cause instanceof FailureError || codeOf(cause)?.startsWith('E')) throw cause;
    throw new FailureError('packDamaged', undefined, { cause });
  }
}

const STAND_IN_NAME = 'MyMinecraftServer';

/** Converts a file name to a valid folder name. */
export function folderNameOf(path: string): string {
  // Only the last extension is dropped. A run of spaces and forbidden characters becomes a single
  // underscore.
  const name = parse(path)
    .name.trim()
    .replace(/[<>:"|?*\\/()\s]+/g, '_');
  return /^_*$/.test(name) ? STAND_IN_NAME : name;
}

async function analyzeChosen(path: string): Promise<ChosenPack> {
  const analysis = await analyze(path);
  // The title falls back to the file name as it is, while the folder name is always the cleaned
  // one.
  return { ...analysis, title: analysis.title ?? parse(path).name, path, name: folderNameOf(path) };
}

const reasonOf = (error: unknown) => ({ error: messageOf(error), failure: failureOf(error) });

export function registerModpackHandlers(desktop: Pick<Desktop, 'chooseFiles'>): void {
  const choose = async () => {
    const [path] = await desktop.chooseFiles({
      kind: 'file',
      title: text('main.modpackDialog.selectModpack'),
      message: text('main.modpackDialog.selectModpackMessage'),
      buttonLabel: text('main.modpackDialog.selectModpackButton'),
      startIn: homedir(),
      filters: [{ name: 'Modpack Files', extensions: ['zip', 'mrpack'] }],
    });
    return path;
  };

  handle('process-modpack-selection', async (_event, chosen) => {
    try {
      if (chosen && 'source' in chosen) {
        // The file name only serves to form the folder name and is left out of the answer.
        const { fileName, ...analysis } = await analyzeFoundPack(chosen);
        return { canceled: false, analysis: { ...analysis, name: folderNameOf(fileName) } };
      }
      const path = chosen ? chosen.path : await choose();
      // Closing the dialog gives an empty list, so the path is undefined. That is an answer of its
      // own and not an error.
      if (path === undefined) return { canceled: true };
      return { canceled: false, analysis: await analyzeChosen(path) };
    } catch (error) {
      return { canceled: false, ...reasonOf(error) };
    }
  });
  handle(IPC_CHANNELS.SELECT_MODPACK_FILE, async () => {
    try {
      const [path] = await desktop.chooseFiles({
        kind: 'file',
        title: text('main.fileDialog.selectModpack'),
        filters: [
          { name: 'Supported Packs', extensions: ['mrpack', 'zip'] },
          { name: 'Modrinth Modpack', extensions: ['mrpack'] },
          { name: 'Server Pack (Zip)', extensions: ['zip'] },
        ],
      });
      // Unlike in the handler above, a closed dialog is an error here, because the answer only
      // knows valid and invalid.
      if (path === undefined) throw new Error(text('main.fileDialog.noFileSelected'));
      return { valid: true, ...(await checkPackFile(path)) };
    } catch (error) {
      return { valid: false, ...reasonOf(error) };
    }
  });
  handle(IPC_CHANNELS.VALIDATE_SERVER_PACK_ZIP, async (_event, request) => {
    try {
      // A missing request or path becomes an empty text, which the next line refuses.
      const path = String(request?.path ?? '').trim();
      if (path === '') throw new Error('Missing zip path.');
      // This channel is narrower than analyze, which would accept .mrpack files too.
      if (extname(path).toLowerCase() !== '.zip') throw new FailureError('packNotAZip');
      return { ok: true, analysis: await analyze(path) };
    } catch (error) {
      return { ok: false, ...reasonOf(error) };
    }
  });
}
