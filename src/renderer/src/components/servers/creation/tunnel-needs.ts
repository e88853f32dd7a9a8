import { wantsGeyser } from '#shared/rules/geyser-compatibility';
import type { StoredServer } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import type { PlayitLimits } from '../../network/limits/playit-limits';

/** Whose way in a server needs a tunnel for. */
export type TunnelNeeds = 'java' | 'bedrock' | 'both';

export function tunnelNeedsOf(config: WizardConfig): TunnelNeeds {
  if (config.serverType === 'bedrock') return 'bedrock';
  return wantsGeyser(config) ? 'both' : 'java';
}

/** Who cannot come in from outside, of a server that lacks a tunnel which it needs. */
export function shutOutOf({ tunnels = [] }: Pick<StoredServer, 'tunnels'>) {
  if (tunnels.some(({ mainJava }) => mainJava)) return 'serverStartup.bedrockOnlyInYourNetwork';
  if (tunnels.some(({ mainBedrock }) => mainBedrock)) return 'serverStartup.javaOnlyInYourNetwork';
  return 'serverStartup.onlyInYourNetwork';
}

/** Whether the account has no room for a tunnel that the server needs. */
export const needsTunnelLimitPrompt = (
  needs: TunnelNeeds,
  { tcp, udp }: Pick<PlayitLimits, 'tcp' | 'udp'>,
): boolean => (needs !== 'bedrock' && tcp.atLimit) || (needs !== 'java' && udp.atLimit);
