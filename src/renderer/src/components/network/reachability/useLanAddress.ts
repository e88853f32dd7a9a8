import { SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { portNow, useLiveStatus, useServerProperties } from '../../../hooks/server-hooks';
import { useLanIPv4Store } from '../../../stores/useLanIPv4Store';

interface LanAddress {
  readonly text: string;
  /** There is no network, so the address works only on this computer. */
  readonly isOnlyHere: boolean;
}

/** The address of a port in the local network; undefined while the port or the network is unknown. */
export function useLanAddressOf(port: number | undefined): LanAddress | undefined {
  const ip = useLanIPv4Store(({ address }) => address);
  if (ip === undefined || !(Number(port) > 0)) return undefined;
  return { text: `${ip ?? 'localhost'}:${port}`, isOnlyHere: ip === null };
}

/**
 * The address of a server in the local network, now or after its next start; undefined until its settings are
 * loaded.
 */
export function useLanAddress({ id, serverType }: ServerRecord): LanAddress | undefined {
  const { usualPort } = serverKindOf(serverType) ?? SERVER_KINDS.vanilla;
  const saved = useServerProperties(id, (properties) => Number(properties['server-port'] ?? usualPort));
  return useLanAddressOf(useLiveStatus(id, portNow) ?? saved);
}
