import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { GAME_NOTE, type GameNote, readGameNote } from '#node/game-process';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { config } from '../configuration';

const writes = new SerialQueue();

/** Records in the server folder what runs there, for the next service and for every program that changes the folder. */
export function writeStateFile(note: Pick<GameNote, 'status'> & Partial<GameNote>): Promise<void> {
  return writes.run(async () => {
    const { serverDir } = config();
    // Writing would create the folder of a deleted server again.
    if (!existsSync(serverDir)) throw new Error(`There is no folder ${serverDir}`);
    const state: GameNote = { pid: null, ts: Date.now(), ...note };
    await replaceFile(join(serverDir, GAME_NOTE), JSON.stringify(state));
  });
}

export const readStateFile = (): Promise<GameNote | undefined> => readGameNote(config().serverDir);
