import type { CloudServerRow } from '#shared/types/backend-rows';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import type { ServerProperties } from '../../stores/useServerPropertiesStore';

interface Known {
  readonly rows: readonly CloudServerRow[];
  /** The properties of a server on this computer. */
  readonly properties?: ServerProperties;
}

/**
 * Whether a server requires a Microsoft account, as far as known. A whitelist does too, because it lists accounts.
 * For a server on this computer, its own properties are newer than the backend's row.
 */
export function isSignInRequiredForServer(
  { serverId, supabaseServerId }: Pick<ClientLaunchOptions, 'serverId' | 'supabaseServerId'>,
  { rows, properties }: Known,
): boolean {
  const row = rows.find(({ id }) => id === serverId || id === supabaseServerId);
  const asks = (property: string, column: 'online_mode' | 'whitelist_enabled') =>
    String(properties?.[property] ?? row?.[column] ?? false) === 'true';
  return asks('online-mode', 'online_mode') || asks('white-list', 'whitelist_enabled');
}
