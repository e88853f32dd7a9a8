import { SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import { isNetherNetAddress } from '#shared/rules/tunnel-kinds';
import type { CloudServerRow } from '#shared/types/backend-rows';

type JoinFacts = Pick<
  CloudServerRow,
  'status' | 'server_url' | 'server_type' | 'whitelist_enabled' | 'online_mode'
>;

/** Why another user's server cannot be joined now, as a text key. */
export function launchObstacle(server: JoinFacts | undefined, hasAccount: boolean) {
  if (!server) return 'joining.notAvailable';
  if (server.status === 'offline') return 'joining.offline';
  if (serverKindOf(server.server_type) === SERVER_KINDS.bedrock) return 'joining.bedrock';
  if (!server.server_url) return 'joining.noAddress';
  if (isNetherNetAddress(server.server_url)) return 'joining.bedrock';
  if (server.whitelist_enabled && !hasAccount) return 'joining.whitelistNeedsAccount';
  if (server.online_mode && !hasAccount) return 'joining.onlineModeNeedsAccount';
  return undefined;
}

/** The same, but only if a Minecraft account is all that is missing. */
export const accountObstacle = (server: JoinFacts | undefined, hasAccount: boolean) =>
  launchObstacle(server, true) ? undefined : launchObstacle(server, hasAccount);
