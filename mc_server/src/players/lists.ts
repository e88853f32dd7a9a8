import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import type { PlayerRow } from '#shared/types/control/players';
import { config } from '../configuration';

export type ListFile =
  | 'whitelist.json'
  | 'allowlist.json'
  | 'ops.json'
  | 'permissions.json'
  | 'banned-players.json'
  | 'usercache.json';

/** Empty while there is no file. One that says something else, or cannot be read, is never written over. */
async function readRows(name: ListFile): Promise<readonly PlayerRow[]> {
  try {
    const text = await readFile(join(config().serverDir, name), 'utf8');
    const rows: unknown = text.trim() === '' ? [] : JSON.parse(text);
    if (Array.isArray(rows)) return rows.filter((row) => typeof row === 'object' && row !== null);
    throw new Error('it holds no list');
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return [];
    throw new Error(`${name} cannot be read: ${messageOf(error)}`, { cause: error });
  }
}

/** For those who only look: what cannot be read has nobody on it. */
export const readJsonList = (name: ListFile): Promise<readonly PlayerRow[]> => readRows(name).catch(() => []);

const changes = new SerialQueue();

/** Writes what `change` makes of a list, unless it gives back the same one. */
export const changeJsonList = (
  name: ListFile,
  change: (rows: readonly PlayerRow[]) => readonly PlayerRow[],
): Promise<void> =>
  changes.run(async () => {
    const rows = await readRows(name);
    const changed = change(rows);
    if (changed.length === rows.length) return;
    const space = name === 'usercache.json' ? undefined : 2; // as the game writes them
    await replaceFile(join(config().serverDir, name), JSON.stringify(changed, null, space));
  });
