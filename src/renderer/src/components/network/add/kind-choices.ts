import type { Protocol } from '#shared/rules/server-kinds';
import { isTunnelType, TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import type { PlayitLimits } from '../limits/playit-limits';

/** In the order in which they are offered; the others are for those who know what they need. */
export const MAIN_KINDS = ['minecraft-java', 'nethernet', 'mc-simple-voice-chat'] as const;
export const ADVANCED_KINDS = ['minecraft-bedrock', 'raw-tcp', 'raw-tcp-udp'] as const;

/** Without a paid plan the service refuses these, whatever room there is. */
export const needsPremium = (kind: TunnelType, { hasPremium }: Pick<PlayitLimits, 'hasPremium'>): boolean =>
  !hasPremium && (kind === 'nethernet' || kind.startsWith('raw-'));

/** Why a tunnel of a kind cannot be made. "full" names no way out but a free place. */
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

/** What most people want next on such a server, among the kinds for which there is room. */
export function suggestedKind(
  { tcp, udp, hasPremium }: Pick<PlayitLimits, 'tcp' | 'udp' | 'hasPremium'>,
  isBedrockServer: boolean,
): TunnelType {
  if (isBedrockServer) return udp.atLimit ? 'minecraft-java' : 'minecraft-bedrock';
  if (!tcp.atLimit) return 'minecraft-java';
  return hasPremium ? 'nethernet' : 'mc-simple-voice-chat';
}

/** The allowances that are in the way of one more tunnel, and the tunnels of which any one makes room in all of them. */
export function replaceableTunnels(
  kind: TunnelType,
  tunnels: readonly TunnelInfo[],
  limits: Pick<PlayitLimits, 'tcp' | 'udp'>,
): { readonly protocols: readonly Protocol[]; readonly candidates: readonly TunnelInfo[] } {
  const protocols = TUNNEL_KINDS[kind].quota.filter((protocol) => limits[protocol].atLimit);
  const frees = ({ tunnelType }: TunnelInfo) =>
    isTunnelType(tunnelType) &&
    protocols.every((protocol) => TUNNEL_KINDS[tunnelType].quota.includes(protocol));
  return { protocols, candidates: protocols.length > 0 ? tunnels.filter(frees) : [] };
}
