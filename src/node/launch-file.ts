import { open, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { findLaunchFile, isManagedStartScript } from '#shared/rules/launch-files';
import { codeOf } from './errors';
import { replaceFile } from './safe-file';

/**
 * The original names of a modpack's start scripts, by their usual names such as "start.sh". A server with this note is
 * started by its pack's script. Some scripts download a `server.jar`, which would otherwise start without the mods.
 */
export type PackScripts = Readonly<Record<string, string>>;

/** In the folder that the members of a shared world share, because each of them starts the same script. */
const noteIn = (folder: string) => join(folder, 'vezorivarive', 'start-scripts.json');

interface ScriptNote extends Readonly<Record<string, unknown>> {
  /** The major version of Java with which a start script has last worked. */
  readonly java?: number;
}

async function readNote(folder: string): Promise<ScriptNote> {
  try {
    return Object(JSON.parse(await readFile(noteIn(folder), 'utf8')));
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || error instanceof SyntaxError) return {};
    throw error;
  }
}

/** Without scripts, the usual rules decide which file starts the server. */
export const notePackScripts = (folder: string, scripts: PackScripts = {}): Promise<void> =>
  Object.keys(scripts).length > 0
    ? replaceFile(noteIn(folder), JSON.stringify(scripts))
    : rm(noteIn(folder), { force: true });

/** The other members of a shared world need the same Java, which only the script knows. */
export async function noteJavaOfScript(folder: string, java: number): Promise<void> {
  const note = await readNote(folder);
  if (note.java !== java) await replaceFile(noteIn(folder), JSON.stringify({ ...note, java }));
}

export async function readJavaOfScript(folder: string): Promise<number | undefined> {
  const { java } = await readNote(folder);
  return Number.isInteger(java) ? java : undefined;
}

/** The name of the file that starts the server in a folder; undefined if there is none. */
export async function findLaunchFileIn(folder: string): Promise<string | undefined> {
  const isCaseSensitive = process.platform === 'linux';
  const nameOf = (name: string) => (isCaseSensitive ? name : name.toLowerCase());
  const names = new Set((await readdir(folder)).map(nameOf));
  const has = (name: unknown): name is string => typeof name === 'string' && names.has(nameOf(name));
  const usual = process.platform === 'win32' ? 'start.bat' : 'start.sh';
  const original = (await readNote(folder))[usual];
  // A file with the original name is newer: the user has unpacked another version of the pack.
  const own = original === undefined ? undefined : [original, usual].find(has);
  return own ?? findLaunchFile(has, process.platform);
}

/** Whether a script of the modpack or of the user starts the server. Other scripts are updated by the application. */
export async function isStartedByOwnScript(folder: string): Promise<boolean> {
  const file = await findLaunchFileIn(folder);
  return (
    file !== undefined && !file.endsWith('.jar') && !isManagedStartScript(await readHead(join(folder, file)))
  );
}

/** Reads the first bytes of a script, which contain the mark of a managed one. */
async function readHead(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(512), 0, 512, 0);
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await file.close();
  }
}
