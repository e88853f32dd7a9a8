import { wantsGeyser } from '#shared/rules/geyser-compatibility';
import { missingMainTunnels } from '#shared/rules/tunnel-links';
import type { StoredServer } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import type { PlayerKind } from '../../network/limits/companion';
import type { PlayitLimits } from '../../network/limits/playit-limits';

/** The players for whom a new server needs a tunnel. */
export const tunnelNeedsOf = (config: WizardConfig): readonly PlayerKind[] =>
  wantsGeyser(config) ? ['java', 'bedrock'] : ['java'];

/** The players who have no tunnel to an existing server yet. */
export function missingPlayerTunnels(server: StoredServer): readonly PlayerKind[] {
  const missing = missingMainTunnels(server);
  return [
    ...(missing.includes('mainJava') ? (['java'] as const) : []),
    ...(missing.includes('mainBedrock') ? (['bedrock'] as const) : []),
  ];
}

/** What works in the local network only, because a tunnel is missing; undefined if none is. */
export function missingTunnelText(server: StoredServer) {
  const missing = missingMainTunnels(server);
  if (missing.length === 0) return undefined;
  if (!server.tunnels?.some(({ mainJava, mainBedrock }) => mainJava || mainBedrock)) {
    return 'serverStartup.onlyInYourNetwork';
  }
  if (missing.includes('mainJava')) return 'serverStartup.javaOnlyInYourNetwork';
  return missing.includes('mainBedrock')
    ? 'serverStartup.bedrockOnlyInYourNetwork'
    : 'serverStartup.voiceOnlyInYourNetwork';
}

/** The players for whose tunnel the account has no room. */
export const playersWithoutRoom = (
  needs: readonly PlayerKind[],
  { tcp, udp }: Pick<PlayitLimits, 'tcp' | 'udp'>,
): readonly PlayerKind[] => needs.filter((kind) => (kind === 'java' ? tcp : udp).atLimit);
