import { useMemo } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import type { InstallState } from '../../../stores/install-state';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';

interface NamedServer {
  readonly id: string;
  readonly name: string;
}

const combine = (
  servers: readonly ServerRecord[],
  installations: ReadonlyMap<string, InstallState>,
): readonly NamedServer[] => [
  ...servers,
  ...[...installations.values()]
    .filter(({ phase }) => phase === 'running' || phase === 'failed')
    .map(({ serverId: id, savedConfigSnapshot }) => ({ id, name: savedConfigSnapshot.serverName ?? '' })),
];

/** All servers whose names are taken, including those in creation. */
export const getNamedServers = (): readonly NamedServer[] =>
  combine(useServerListStore.getState().servers, useServerStartupStore.getState().installations);

export function useNamedServers(): readonly NamedServer[] {
  const servers = useServerListStore((state) => state.servers);
  const installations = useServerStartupStore((state) => state.installations);
  return useMemo(() => combine(servers, installations), [servers, installations]);
}
