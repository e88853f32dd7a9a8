import { wantsGeyser } from '#shared/rules/geyser-compatibility';
import { missingMainTunnels } from '#shared/rules/tunnel-links';
import type { Failure } from '#shared/texts/failures';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelGlobalMeta } from '#shared/types/tunnels';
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

/** What works in the local network only, because of missing tunnels. */
function missingTunnelText(server: StoredServer) {
  const missing = missingMainTunnels(server);
  const { tunnels = [] } = server;
  const isForPlayers = tunnels.some(({ mainJava, mainBedrock }) => mainJava || mainBedrock);
  if (!isForPlayers || missing.includes('mainJava')) {
    // Players may still join through another tunnel.
    const hasOther = tunnels.some((link) => !link.mainJava && !link.mainBedrock && !link.mainVoiceChat);
    if (hasOther) return 'serverStartup.mainTunnelMissing';
    return isForPlayers ? 'serverStartup.javaOnlyInYourNetwork' : 'serverStartup.onlyInYourNetwork';
  }
  return missing.includes('mainBedrock')
    ? 'serverStartup.bedrockOnlyInYourNetwork'
    : 'serverStartup.voiceOnlyInYourNetwork';
}

/** What a server cannot do because of missing tunnels, and why they are missing; undefined if none are. */
export function missingTunnelsOf(server: StoredServer | undefined, account: TunnelGlobalMeta) {
  const { missingTunnels: noted } = server ?? {};
  if (!server || !noted || missingMainTunnels(server).length === 0) return undefined;
  const { agentId, hasPremium } = account;
  const isKnown = agentId !== undefined && hasPremium !== undefined;
  const hasChanged = isKnown && (noted.agentId !== agentId || noted.hasPremium !== hasPremium);
  // Another account, or another plan, may allow what the service has refused.
  const reason: Failure = hasChanged ? { code: 'tunnelAccountChanged', values: {} } : noted.reason;
  return { title: missingTunnelText(server), reason } as const;
}

/** The players for whose tunnel the account has no room. */
export const playersWithoutRoom = (
  needs: readonly PlayerKind[],
  { tcp, udp }: Pick<PlayitLimits, 'tcp' | 'udp'>,
): readonly PlayerKind[] => needs.filter((kind) => (kind === 'java' ? tcp : udp).atLimit);
