import { endGroup } from '#node/processes';
import { config } from '../configuration';
import { addLine } from '../console';
import { hasRunSince, worksIn } from './process-group';
import { readStateFile, stateFile } from './state-file';

/** How long it may save after the signal that asks it to. */
const GRACE_MS = 60_000;

/**
 * Ends a game that another service left running in this folder, so that never two write one world. Its console is
 * lost with that service; a signal makes it save and end.
 */
export async function endLeftoverGame(): Promise<void> {
  const state = await readStateFile();
  if (!state?.pid) return;
  const { serverDir } = config();
  const isOurs =
    process.platform === 'win32'
      ? await hasRunSince(state.pid, state.ts, stateFile())
      : await worksIn(state.pid, serverDir);
  if (!isOurs) return;
  addLine(
    '[mc_server] This server still runs from before. It is asked to save and end before the new start.',
  );
  await endGroup(state.pid, { graceMs: GRACE_MS });
}
