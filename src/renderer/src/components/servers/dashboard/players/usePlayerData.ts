import { useEffect, useMemo } from 'react';
import { toast } from 'sonner';
import { create } from 'zustand';
import type { PropertyValue } from '#shared/rules/server-properties';
import type { PlayerEntry } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useLiveStatus, useServerProperty } from '../../../../hooks/server-hooks';
import { type LiveList, useLiveList } from '../../../../hooks/useLiveList';
import { host } from '../../../../lib/host';
import { t } from '../../../../locales/i18n';
import { problemOf } from './player-commands';

const PLAYER_DATA: Parameters<typeof useLiveList<PlayerEntry>>[1] = {
  subscribe: (serverId, take) =>
    host().ipc.on(IPC_CHANNELS.PLAYER_DATA_UPDATED, (data) => {
      if (data.serverId === serverId) take(data.players);
    }),
  begin: (serverId) => host().ipc.invoke(IPC_CHANNELS.SUBSCRIBE_PLAYER_DATA, serverId),
  end: (serverId) =>
    void host()
      .ipc.invoke(IPC_CHANNELS.UNSUBSCRIBE_PLAYER_DATA, serverId)
      .catch(() => {}),
};

/** All players in the server's files, in the host's order. */
export const usePlayerData = (serverId: string): LiveList<PlayerEntry> => useLiveList(serverId, PLAYER_DATA);

const NO_PLAYERS: readonly string[] = [];

/** The names of the online players. */
export function useOnlineNames(serverId: string): ReadonlySet<string> {
  const names = useLiveStatus(serverId, (live) => live.onlinePlayers) ?? NO_PLAYERS;
  return useMemo(() => new Set(names), [names]);
}

const isOn = (value: PropertyValue | undefined): boolean => String(value) === 'true';

/** Whether one of the server's whitelist settings is on. Bedrock calls the whitelist an allow-list. */
export function useHasWhitelist(serverId: string): boolean {
  const names = ['white-list', 'allow-list', 'enforce-whitelist'] as const;
  return [
    useServerProperty(names[0], serverId, isOn),
    useServerProperty(names[1], serverId, isOn),
    useServerProperty(names[2], serverId, isOn),
  ].includes(true);
}

/** The servers whose online players are being requested. */
const useRefreshing = create<ReadonlySet<string>>()(() => new Set());

/** Makes the host ask a running server for its online players, which arrive in the live status. */
export async function refreshPlayers(serverId: string): Promise<void> {
  const refreshing = useRefreshing.getState();
  if (refreshing.has(serverId)) return;
  useRefreshing.setState(new Set(refreshing).add(serverId), true);
  const id = `players-refreshed ${serverId}`;
  const problem = await problemOf(host().ipc.invoke(IPC_CHANNELS.REFRESH_ONLINE_PLAYERS, serverId));
  // A busy game may not answer in time. The reason is a developer's text, which helps no player.
  const description = t('dashboard:players.invalidPlayerList');
  if (problem) toast.error(t('dashboard:players.failedToRefresh'), { id, description });
  else toast.dismiss(id);
  useRefreshing.setState(new Set([...useRefreshing.getState()].filter((other) => other !== serverId)), true);
}

export const useIsRefreshing = (serverId: string): boolean =>
  useRefreshing((servers) => servers.has(serverId));

const REFRESH_MS = 120_000;

/** Refreshes the online players regularly, because the console does not report every change. */
export function useRegularRefresh(serverId: string): void {
  const isOnline = useLiveStatus(serverId, ({ status }) => status === 'online') ?? false;
  useEffect(() => {
    if (!isOnline) return;
    void refreshPlayers(serverId);
    const clock = setInterval(() => void refreshPlayers(serverId), REFRESH_MS);
    return () => clearInterval(clock);
  }, [serverId, isOnline]);
}
