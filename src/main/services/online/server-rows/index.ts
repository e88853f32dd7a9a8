/*
 * The rows at the backend through which other users see this computer's servers, and the player lists of these
 * servers.
 */
import { onTunnelsChange } from '../../network/tunnels';
import { onServerListChange, onServerRemoved } from '../../servers/list';
import { addStatusListener, onServerFileChange, onServerFilesWatched } from '../../servers/live';
import type { Account } from '../account';
import { markRowForDeletion } from './rows-to-delete';
import { ServerRows } from './server-rows';

export { setFindColumnsChangedElsewhere } from './changed-elsewhere';
export { getCurrentSettings } from './server-rows';

let rows: ServerRows | undefined;

/**
 * Deletes the rows of deleted servers, at the latest after the next sign-in. The row of a shared server
 * belongs to its group.
 */
export function deleteRowsOfRemovedServers(): void {
  onServerRemoved(async ({ supabaseLocalServerId, supabaseUserId }) => {
    if (supabaseLocalServerId && !supabaseUserId) await markRowForDeletion(supabaseLocalServerId);
    rows?.changed();
  });
}

/** Keeps the rows up to date until the account is signed out. */
export async function publishServerChanges({ user, data, presence, signal }: Account): Promise<void> {
  await data;
  const followed = new ServerRows(user.id, signal);
  rows = followed;
  const stops = [
    onServerListChange,
    addStatusListener,
    onServerFileChange,
    onServerFilesWatched,
    onTunnelsChange, // a copied server has the address of its original only while it uses the original's tunnel
  ].map((follow) => follow(followed.changed));
  presence.onReturn = followed.reload;
  signal.addEventListener('abort', () => {
    for (const stop of stops) stop();
    if (rows === followed) rows = undefined;
  });
  await followed.write();
}

/** Writes pending changes at once, if a user is signed in. Resolves when they are written. */
export const publishServers = async (): Promise<void> => rows?.write();
