import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { findLaunchFile } from '#shared/rules/launch-files';
import { codeOf } from './errors';
import { replaceFile } from './safe-file';

/**
 * The original names of a modpack's start scripts, by their usual names such as "start.sh". A server with this note is
 * started by its pack's script, whatever else the script puts into the folder.
 */
export type PackScripts = Readonly<Record<string, string>>;

const noteIn = (folder: string) => join(folder, '.vezorivarive', 'start-scripts.json');

async function readNote(folder: string): Promise<PackScripts> {
  try {
    return Object(JSON.parse(await readFile(noteIn(folder), 'utf8')));
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || error instanceof SyntaxError) return {};
    throw error;
  }
}

export const notePackScripts = (folder: string, scripts: PackScripts): Promise<void> =>
  replaceFile(noteIn(folder), JSON.stringify(scripts));

export const forgetPackScripts = (folder: string): Promise<void> => rm(noteIn(folder), { force: true });

/** The name of the file that starts the server in a folder; undefined if there is none. */
export async function findLaunchFileIn(folder: string): Promise<string | undefined> {
  const isCaseSensitive = process.platform === 'linux';
  const nameOf = (name: string) => (isCaseSensitive ? name : name.toLowerCase());
  const names = new Set((await readdir(folder)).map(nameOf));
  const has = (name: unknown) => typeof name === 'string' && names.has(nameOf(name));
  const usual = process.platform === 'win32' ? 'start.bat' : 'start.sh';
  const original = (await readNote(folder))[usual];
  // A file with the original name is newer: the user has unpacked another version of the pack.
  const own = original === undefined ? undefined : [original, usual].find(has);
  return own ?? findLaunchFile(has, process.platform);
}
