import { basename, join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import type { RestoreState } from '#shared/types/contract/servers/backups';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { sendToRenderer } from '../../app/broadcast';

type States = Readonly<Record<string, RestoreState>>;

/**
 * The last restore of each server, until the window has shown how it ended. After a crash, the next run of the
 * application reads here which restores were interrupted.
 */
const file = new JsonFile<States>(join(application.userDataDir, 'restores.json'), {
  parse: (read) =>
    typeof read === 'object' && read !== null && !Array.isArray(read) ? (read as States) : undefined,
  initial: () => ({}),
});

/** The restores that this run of the application has begun. */
const begunHere = new Set<string>();

const isInterrupted = ({ stage, restoreId }: RestoreState) => stage !== 'ended' && !begunHere.has(restoreId);

/** Saves the state of a restore and sends it to the window. */
export async function saveRestoreState(state: RestoreState): Promise<void> {
  begunHere.add(state.restoreId);
  await change((states) => ({ ...states, [state.serverId]: state }));
  sendToRenderer(IPC_CHANNELS.RESTORE_UPDATED, state);
}

/** Must be called before the folder's own note of the restore is deleted. */
export const markRestored = (serverId: string, restoreId: string): Promise<void> =>
  change((states) => {
    const state = states[serverId];
    return state?.restoreId === restoreId
      ? { ...states, [serverId]: { ...state, isRestored: true } }
      : states;
  });

export const forgetRestoreState = (restoreId: string): Promise<void> =>
  change((states) =>
    Object.fromEntries(Object.entries(states).filter(([, state]) => state.restoreId !== restoreId)),
  );

/** Sends the running restores, and the results that no window has shown yet, to a new page. */
export async function sendRestoreStates(): Promise<void> {
  for (const state of Object.values(await file.read())) {
    if (!isInterrupted(state)) sendToRenderer(IPC_CHANNELS.RESTORE_UPDATED, state);
  }
}

/** The servers whose restore an earlier run of the application did not end. */
export const serversWithInterruptedRestore = async (): Promise<readonly string[]> =>
  Object.values(await file.read().catch((): States => ({})))
    .filter(isInterrupted)
    .map(({ serverId }) => serverId);

/** Tells the user how an interrupted restore ended, after it was finished or undone. */
export async function endInterruptedRestore({ id, name }: StoredServer): Promise<void> {
  const state = (await file.read())[id];
  if (!state || !isInterrupted(state)) return;
  const values = { server: name, file: basename(state.backupPath) };
  const failure = state.isRestored
    ? state.wasRunning && ({ code: 'restoredServerIsOff', values } as const)
    : ({ code: 'restoreInterrupted', values } as const);
  await saveRestoreState({ ...state, stage: 'ended', ...(failure && { failure }) });
}

/** A restore is safe without this file, so it continues if the file cannot be written. */
const change = (update: (states: States) => States): Promise<void> =>
  file.update(update).then(
    () => {},
    (error) => console.error('[Restores] The state of a restore was not saved:', messageOf(error)),
  );
