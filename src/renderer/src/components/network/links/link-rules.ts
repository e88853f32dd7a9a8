import { isBedrockServer } from '#shared/rules/crossplay';
import type { ServerRecord, ServerTunnelLink } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';

/**
 * The main tunnels for Bedrock players that lead nowhere any more: Geyser has given up plain UDP. They stay as they are
 * on a Bedrock server.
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
