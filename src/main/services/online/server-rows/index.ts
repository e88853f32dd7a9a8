/* The servers of this computer as others see them: their rows at the backend, and who may play on them. */
import { onServerListChange, onServerRemoved } from '../../servers/list';
import { addStatusListener, onServerFileChange, onServerFilesWatched } from '../../servers/live';
import type { Account } from '../account';
import { noteLeftRow } from './left-rows';
import { ServerRows } from './server-rows';

let rows: ServerRows | undefined;

/** Removes the rows of removed servers, and be it when somebody signs in again. */
export function followRemovals(): void {
  onServerRemoved(async ({ supabaseLocalServerId }) => {
    if (supabaseLocalServerId) await noteLeftRow(supabaseLocalServerId);
    rows?.changed();
  });
}

/** Follows the servers until the account is signed out. */
export async function followServers({ user, data, signal }: Account): Promise<void> {
  await data;
  const followed = new ServerRows(user.id, signal);
  rows = followed;
  const stops = [onServerListChange, addStatusListener, onServerFileChange, onServerFilesWatched].map(
    (follow) => follow(followed.changed),
  );
  signal.addEventListener('abort', () => {
    for (const stop of stops) stop();
    if (rows === followed) rows = undefined;
  });
  await followed.write();
}

/** Tells at once what has changed, if somebody is signed in. Answers when it is told. */
export const showServers = async (): Promise<void> => rows?.write();
