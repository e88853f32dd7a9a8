import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { GAME_NOTE, type GameNote, readGameNote } from '#node/game-process';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { config } from '../configuration';

const writes = new SerialQueue();

/**
 * Whether the server folder has files. A folder in which a game has run is never empty, so an empty one is the place of
 * a disconnected drive. Any file there would make it look like the server.
 */
export const hasServerFiles = async (): Promise<boolean> =>
  (await readdir(config().serverDir).catch(() => [])).length > 0;

/** Records in the server folder what runs there, for the next service and for every program that changes the folder. */
export function writeStateFile(note: Pick<GameNote, 'status'> & Partial<GameNote>): Promise<void> {
  return writes.run(async () => {
    const { serverDir } = config();
    // Writing would also create the folder of a deleted server again.
    if (!(await hasServerFiles())) throw new Error(`There are no files in ${serverDir}`);
    const state: GameNote = { pid: null, ts: Date.now(), ...note };
    await replaceFile(join(serverDir, GAME_NOTE), JSON.stringify(state));
  });
}

export const readStateFile = (): Promise<GameNote | undefined> => readGameNote(config().serverDir);
