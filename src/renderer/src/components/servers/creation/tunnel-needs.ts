import { wantsGeyser } from '#shared/rules/geyser-compatibility';
import type { StoredServer } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import type { PlayitLimits } from '../../network/limits/playit-limits';

/** Whether a server needs a tunnel for Java players only, or a second one for Bedrock players. */
export type TunnelNeeds = 'java' | 'both';

export const tunnelNeedsOf = (config: WizardConfig): TunnelNeeds => (wantsGeyser(config) ? 'both' : 'java');

/** The players who cannot join from outside because a tunnel is missing. */
export function missingTunnelText({ tunnels = [] }: Pick<StoredServer, 'tunnels'>) {
  if (tunnels.some(({ mainJava }) => mainJava)) return 'serverStartup.bedrockOnlyInYourNetwork';
  if (tunnels.some(({ mainBedrock }) => mainBedrock)) return 'serverStartup.javaOnlyInYourNetwork';
  return 'serverStartup.onlyInYourNetwork';
}

export const hasRequiredTunnels = (
  { tunnels = [] }: Pick<StoredServer, 'tunnels'>,
  needs: TunnelNeeds,
): boolean =>
  tunnels.some(({ mainJava }) => mainJava) &&
  (needs === 'java' || tunnels.some(({ mainBedrock }) => mainBedrock));

/** Whether the account has no room for a tunnel that the server needs. */
export const needsTunnelLimitPrompt = (
  needs: TunnelNeeds,
  { tcp, udp }: Pick<PlayitLimits, 'tcp' | 'udp'>,
): boolean => tcp.atLimit || (needs === 'both' && udp.atLimit);
