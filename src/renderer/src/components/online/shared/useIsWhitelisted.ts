/*
 * Asks the backend for a whitelist row that matches both the server and the active Minecraft
 * account, and reports whether one came back. The result is false while the request runs and after
 * a failed read too, so callers cannot tell "not listed" from "not known".
 */
import { useEffect, useState } from 'react';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { host } from '../../../lib/host';
import { selectActiveAccount, useMinecraftAccountsStore } from '../../game/minecraft-accounts';

/**
 * Whether the player is on the server's whitelist. Its owner changes the list on another computer, so it is
 * read each time the server is shown.
 */
export function useIsWhitelisted(server: CloudServerRow | undefined, isShown: boolean): boolean {
  const playerId = useMinecraftAccountsStore((state) => selectActiveAccount(state)?.accountId);
  // Becomes undefined while the server is hidden, so showing it again changes the effect's
  // dependency and starts a new read.
  const serverId = isShown && server?.whitelist_enabled ? server.id : undefined;
  const [isListed, setIsListed] = useState(false);
  useEffect(() => {
    // Drops the answer for the previous server or account before the new request.
    setIsListed(false);
    if (!serverId || !playerId) return;
    let isWanted = true;
    const filters = [
      { column: 'server_id', operator: 'eq', value: serverId },
      { column: 'minecraft_id', operator: 'eq', value: playerId },
    ] as const;
    host()
      .supabase.fetchWithCache({
        query: { table: 'server_whitelist', select: 'minecraft_id', filters },
      })
      .then(
        (answer) => isWanted && answer.success && setIsListed(answer.data.fetchedEntries.length > 0),
        (error) => console.error('[Window] The whitelist was not read:', error),
      );
    // Keeps a late reply for an earlier pair from overwriting the current answer.
    return () => {
      isWanted = false;
    };
  }, [serverId, playerId]);
  return isListed;
}
