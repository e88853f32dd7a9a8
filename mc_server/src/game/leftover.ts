import { stat } from 'node:fs/promises';
import { isStillTheGame } from '#node/game-process';
import { endGroup } from '#node/processes';
import { config } from '../configuration';
import { addLine } from '../console';
import { readStateFile, stateFile } from './state-file';

/** How long it may save after the signal that asks it to. */
const GRACE_MS = 60_000;

/** A file that is younger than its own date came here with a copied folder: what it notes runs elsewhere. */
const isAtHome = async (notedAt: number) => (await stat(stateFile())).birthtimeMs <= notedAt + 5000;

/**
 * Ends a game that another service left running in this folder, so that never two write one world. Its console is
 * lost with that service; a signal makes it save and end.
 */
export async function endLeftoverGame(): Promise<void> {
  const state = await readStateFile();
  if (!state?.pid) return;
  const noted = { pid: state.pid, folder: config().serverDir, notedAt: state.ts };
  if (process.platform === 'win32' && !(await isAtHome(state.ts))) return; // elsewhere its working folder tells
  if (!(await isStillTheGame(noted))) return;
  addLine('[mc_server] This server still runs from before. It is asked to save and end first.');
  await endGroup(state.pid, { graceMs: GRACE_MS });
}
