import type { Protocol } from '#shared/rules/server-kinds';
import { isTunnelType, TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import type { PlayitLimits } from '../limits/playit-limits';

/** The common types, in the order of the dialog. The others are for advanced users. */
export const MAIN_KINDS = ['minecraft-java', 'nethernet', 'mc-simple-voice-chat'] as const;
export const ADVANCED_KINDS = ['minecraft-bedrock', 'raw-tcp', 'raw-tcp-udp'] as const;

/** The service refuses these types without a paid plan, even if there is room. */
export const needsPremium = (kind: TunnelType, { hasPremium }: Pick<PlayitLimits, 'hasPremium'>): boolean =>
  !hasPremium && (kind === 'nethernet' || kind.startsWith('raw-'));

/** Why a tunnel of this type cannot be created. "full" only goes away when a tunnel is deleted. */
type KindObstacle = 'bedrockServer' | 'premium' | 'full';

export function kindObstacle(
  kind: TunnelType,
  limits: Pick<PlayitLimits, 'hasPremium' | 'isAtLimit'>,
  isBedrockServer: boolean,
): KindObstacle | undefined {
  if (kind === 'nethernet' && isBedrockServer) return 'bedrockServer';
  if (needsPremium(kind, limits)) return 'premium';
  return limits.isAtLimit(kind) ? 'full' : undefined;
}

/** The most likely next type for this server among those with free room. */
export function suggestedKind(
  { tcp, udp, hasPremium }: Pick<PlayitLimits, 'tcp' | 'udp' | 'hasPremium'>,
  isBedrockServer: boolean,
): TunnelType {
  if (isBedrockServer) return udp.atLimit ? 'minecraft-java' : 'minecraft-bedrock';
  if (!tcp.atLimit) return 'minecraft-java';
  return hasPremium ? 'nethernet' : 'mc-simple-voice-chat';
}

/**
 * The quotas that block one more tunnel, and the tunnels whose deletion would free a place in all of them.
 */
export function replaceableTunnels(
  kind: TunnelType,
  tunnels: readonly TunnelInfo[],
  limits: Pick<PlayitLimits, 'tcp' | 'udp'>,
): { readonly protocols: readonly Protocol[]; readonly candidates: readonly TunnelInfo[] } {
  const protocols = TUNNEL_KINDS[kind].quota.filter((protocol) => limits[protocol].atLimit);
  const freesPlace = ({ tunnelType }: TunnelInfo) =>
    isTunnelType(tunnelType) &&
    protocols.every((protocol) => TUNNEL_KINDS[tunnelType].quota.includes(protocol));
  return { protocols, candidates: protocols.length > 0 ? tunnels.filter(freesPlace) : [] };
}
