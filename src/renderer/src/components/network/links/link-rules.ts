import { isBedrockServer } from '#shared/rules/crossplay';
import type { ServerRecord, ServerTunnelLink } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';

/**
 * Main tunnels for Bedrock players that no longer work, because Geyser has dropped plain UDP tunnels. Bedrock
 * servers still use them.
 */
export const legacyLinks = (
  { id, serverType, tunnels: links = [] }: Pick<ServerRecord, 'id' | 'serverType' | 'tunnels'>,
  tunnels: readonly TunnelInfo[],
): readonly ServerTunnelLink[] =>
  isBedrockServer({ id, serverType })
    ? []
    : links.filter(
        ({ tunnelId, mainBedrock }) =>
          mainBedrock === true &&
          tunnels.some((each) => each.tunnelId === tunnelId && each.tunnelType === 'minecraft-bedrock'),
      );
