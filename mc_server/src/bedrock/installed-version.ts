/*
 * Keeps the version of the installed Bedrock server in a JSON file inside the server folder.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeJsonListFile } from '../files';

const file = (serverDir: string) => join(serverDir, 'bedrock-version.json');

export async function installedVersion(serverDir: string): Promise<string | undefined> {
  try {
    // A missing file, invalid JSON and an object without `version` lead to `undefined` alike.
    return JSON.parse(await readFile(file(serverDir), 'utf8')).version;
  } catch {
    return undefined; // unknown or damaged, which a new installation solves
  }
}

export const recordInstalledVersion = (serverDir: string, version: string): Promise<void> =>
  writeJsonListFile(file(serverDir), { version });
