import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';
import { config } from '../configuration';
import type { ServerStatus } from '../console';

/** What a service leaves behind for the next one of its folder. */
export interface SidecarStateFile {
  readonly status: ServerStatus;
  /** Of the game, while it is online or stopping. */
  readonly pid: number | null;
  readonly ts: number;
}

export const stateFile = (): string => join(config().serverDir, '.mc_server_state.json');
const writes = new SerialQueue();

export function writeStateFile(status: ServerStatus, pid: number | null = null): Promise<void> {
  return writes.run(async () => {
    // Writing would bring back the folder of a server that was deleted.
    if (!existsSync(config().serverDir)) throw new Error(`There is no folder ${config().serverDir}`);
    const state: SidecarStateFile = { status, pid, ts: Date.now() };
    await replaceFile(stateFile(), JSON.stringify(state));
  });
}

const STATUSES: readonly unknown[] = ['starting', 'online', 'stopping', 'offline'];

/** Undefined when there is none, or none that can be read. */
export async function readStateFile(): Promise<SidecarStateFile | undefined> {
  try {
    const { status, pid, ts } = JSON.parse(await readFile(stateFile(), 'utf8'));
    if (!STATUSES.includes(status)) return undefined;
    return { status, pid: Number.isSafeInteger(pid) && pid > 1 ? pid : null, ts: Number(ts) };
  } catch {
    return undefined;
  }
}
