import { randomUUID } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { cp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isAlive } from '#node/processes';

const TEMPORARY = 'vezorivarive-backend-';

/** Leftovers of processes that were killed. */
async function removeAbandoned(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const [, owner] = new RegExp(`^${TEMPORARY}(\\d+)-`).exec(name) ?? [];
    if (!owner || isAlive(Number(owner))) continue;
    await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => {}); // another user's folder stays
  }
}

async function claim(folder: string): Promise<boolean> {
  const note = `${folder}.pid`;
  const owner = Number(await readFile(note, 'utf8').catch(() => ''));
  if (owner && owner !== process.pid && isAlive(owner)) return false;
  await writeFile(note, String(process.pid));
  return true;
}

/**
 * Copies a database folder. The copy is kept for later runs if the caller asks for that and no other process uses the
 * folder. Otherwise the copy is deleted when this process ends.
 */
export async function dataFolder(image: string, kept?: string): Promise<string> {
  await removeAbandoned();
  const lasts = kept !== undefined && (await claim(kept));
  const folder = lasts ? kept : join(tmpdir(), `${TEMPORARY}${process.pid}-${randomUUID()}`);
  if (!lasts) process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  if (existsSync(folder)) return folder;
  const unfinished = `${folder}.new`;
  await rm(unfinished, { recursive: true, force: true });
  await cp(image, unfinished, { recursive: true });
  await rename(unfinished, folder);
  return folder;
}
