import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { codeOf, messageOf } from '#node/errors';
import { readGameText } from '#node/game-text';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { isBanInForce } from '#shared/rules/bans';
import { editJsonList } from '#shared/rules/json-list';
import type { PlayerRow } from '#shared/types/control/players';
import { config } from '../configuration';

export type ListFile =
  | 'whitelist.json'
  | 'allowlist.json'
  | 'ops.json'
  | 'permissions.json'
  | 'banned-players.json'
  | 'usercache.json';

const UNFINISHED_MS = 1000;
const STEP_MS = 100;

/**
 * The text of a list; a missing file is an empty list. The game may be writing the file at this moment, so an invalid
 * one is read again for a while. A file that stays empty is an empty list; another invalid one is never overwritten.
 */
async function readText(name: ListFile): Promise<string> {
  const read = async (isLast: boolean) => {
    const text = await readGameText(join(config().serverDir, name)).catch((error) => {
      if (codeOf(error) === 'ENOENT') return '[]';
      throw error;
    });
    if (isLast && text.trim() === '') return '[]';
    if (!Array.isArray(JSON.parse(text))) throw new Error('its content is not a list');
    return text;
  };
  for (let waited = 0; ; waited += STEP_MS) {
    try {
      return await read(waited >= UNFINISHED_MS);
    } catch (error) {
      if (waited >= UNFINISHED_MS) {
        throw new Error(`${name} cannot be read: ${messageOf(error)}`, { cause: error });
      }
      await sleep(STEP_MS);
    }
  }
}

const isRow = (value: unknown): value is PlayerRow => typeof value === 'object' && value !== null;

async function readRows(name: ListFile): Promise<readonly PlayerRow[]> {
  return (JSON.parse(await readText(name)) as readonly unknown[]).filter(isRow);
}

/** A time as the game writes it: "2024-01-05 12:34:56 +0000". The game ignores rows with a time in another format. */
export const gameTime = (time: number): string =>
  `${new Date(time).toISOString().slice(0, 19).replace('T', ' ')} +0000`;

export const sameName = (one = '', other = ''): boolean => one.toLowerCase() === other.toLowerCase();

/** `permissions.json` also contains players who are not operators, and `banned-players.json` bans that have ended. */
export function isOnList(name: ListFile, row: PlayerRow, now = Date.now()): boolean {
  if (name === 'permissions.json') return row.permission === 'operator';
  return name !== 'banned-players.json' || isBanInForce(row, now);
}

/** For reading only: an unreadable list counts as empty. */
export const readJsonList = async (name: ListFile): Promise<readonly PlayerRow[]> =>
  (await readRows(name).catch(() => [])).filter((row) => isOnList(name, row));

const changes = new SerialQueue();

const changeList = (name: ListFile, change: (text: string) => string): Promise<void> =>
  changes.run(async () => {
    const text = await readText(name);
    const changed = change(text);
    if (changed !== text) await replaceFile(join(config().serverDir, name), changed);
  });

interface Addition {
  /** Whether a row makes the new one unnecessary. */
  readonly isPresent: (row: PlayerRow) => boolean;
  readonly replaces?: (row: PlayerRow) => boolean;
}

export const addToList = (
  name: ListFile,
  row: PlayerRow,
  { isPresent, replaces = () => false }: Addition,
): Promise<void> =>
  changeList(name, (text) =>
    editJsonList(text, {
      removes: (other) => isRow(other) && replaces(other),
      adds: (JSON.parse(text) as readonly unknown[]).filter(isRow).some(isPresent) ? [] : [row],
    }),
  );

export const removeFromList = (name: ListFile, removes: (row: PlayerRow) => boolean): Promise<void> =>
  changeList(name, (text) => editJsonList(text, { removes: (row) => isRow(row) && removes(row) }));
