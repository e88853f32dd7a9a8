/* The servers of this computer as others see them: their rows at the backend, and who may play on them. */
import { onTunnelsChange } from '../../network/tunnels';
import { onServerListChange, onServerRemoved } from '../../servers/list';
import { addStatusListener, onServerFileChange, onServerFilesWatched } from '../../servers/live';
import type { Account } from '../account';
import { noteLeftRow } from './left-rows';
import { ServerRows } from './server-rows';

export { followOthersMods } from './others-mods';

let rows: ServerRows | undefined;

/** Removes the rows of removed servers, at the latest with the next sign-in. That of a shared one belongs to its group. */
export function followRemovals(): void {
  onServerRemoved(async ({ supabaseLocalServerId, supabaseUserId }) => {
    if (supabaseLocalServerId && !supabaseUserId) await noteLeftRow(supabaseLocalServerId);
    rows?.changed();
  });
}

/** Follows the servers until the account is signed out. */
export async function followServers({ user, data, presence, signal }: Account): Promise<void> {
  await data;
  const followed = new ServerRows(user.id, signal);
  rows = followed;
  const stops = [
    onServerListChange,
    addStatusListener,
    onServerFileChange,
    onServerFilesWatched,
    onTunnelsChange, // they tell whether a copy has the address of its original
  ].map((follow) => follow(followed.changed));
  presence.onReturn = followed.readAgain;
  signal.addEventListener('abort', () => {
    for (const stop of stops) stop();
    if (rows === followed) rows = undefined;
  });
  await followed.write();
}

/** Tells at once what has changed, if somebody is signed in. Answers when it is told. */
export const showServers = async (): Promise<void> => rows?.write();
