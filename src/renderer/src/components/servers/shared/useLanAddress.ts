import { SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { portNow, useLiveStatus, useServerProperties } from '../../../hooks/server-hooks';
import { useLanIPv4Store } from '../../../stores/useLanIPv4Store';

interface LanAddress {
  readonly text: string;
  /** Without a network, it leads here from this computer alone. */
  readonly isOnlyHere: boolean;
}

/** Where players in the same network find what listens on a port; nothing while either is not known. */
export function useLanAddressOf(port: number | undefined): LanAddress | undefined {
  const ip = useLanIPv4Store(({ address }) => address);
  if (ip === undefined || !(Number(port) > 0)) return undefined;
  return { text: `${ip ?? 'localhost'}:${port}`, isOnlyHere: ip === null };
}

/** Where players in the same network find a server, now or after its next start; nothing while its settings are not known. */
export function useLanAddress({ id, serverType }: ServerRecord): LanAddress | undefined {
  const { usualPort } = serverKindOf(serverType) ?? SERVER_KINDS.vanilla;
  const saved = useServerProperties(id, (known) => Number(known['server-port'] ?? usualPort));
  return useLanAddressOf(useLiveStatus(id, portNow) ?? saved);
}
