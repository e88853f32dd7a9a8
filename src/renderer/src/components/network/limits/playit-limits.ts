import { useMemo } from 'react';
import type { Protocol } from '#shared/rules/server-kinds';
import { isTunnelType, TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { TunnelGlobalMeta, TunnelInfo, TunnelQuota } from '#shared/types/tunnels';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';

/** The free plan's limit for each protocol, used until the service has sent the real one. */
const FALLBACK_PLAYIT_TUNNEL_LIMIT = 4;

interface QuotaUse {
  readonly used: number;
  readonly max: number;
  readonly atLimit: boolean;
}

export interface PlayitLimits {
  readonly tcp: QuotaUse;
  readonly udp: QuotaUse;
  /** The number of tunnels in the TCP quota. */
  readonly javaCount: number;
  readonly bedrockCount: number;
  readonly voiceChatCount: number;
  /**
   * A paid plan, recognised by its quotas too. To know whether the account can choose regions, check
   * `meta.hasPremium` instead.
   */
  readonly hasPremium: boolean;
  readonly bothAtLimit: boolean;
  /** Whether there is no room for one more tunnel of this type. */
  readonly isAtLimit: (tunnelType: string) => boolean;
}

/** The service also counts tunnels that it does not list yet. */
function quotaUseOf(listed: number, quota: TunnelQuota | undefined): QuotaUse {
  const max = quota?.allowed ?? FALLBACK_PLAYIT_TUNNEL_LIMIT;
  const used = Math.max(listed, quota?.claimed ?? 0);
  return { used, max, atLimit: used >= max };
}

export function computePlayitLimits(
  tunnels: readonly Pick<TunnelInfo, 'tunnelType'>[],
  meta: TunnelGlobalMeta = {},
): PlayitLimits {
  const kinds = tunnels.flatMap(({ tunnelType }) => (isTunnelType(tunnelType) ? [tunnelType] : []));
  const countOf = (protocol: Protocol) =>
    kinds.filter((kind) => TUNNEL_KINDS[kind].quota.includes(protocol)).length;
  const voiceChatCount = kinds.filter((kind) => kind === 'mc-simple-voice-chat').length;
  const tcp = quotaUseOf(countOf('tcp'), meta.tcpAlloc);
  const udp = quotaUseOf(countOf('udp'), meta.udpAlloc);
  const quotas = { tcp, udp };
  return {
    tcp,
    udp,
    javaCount: countOf('tcp'),
    bedrockCount: countOf('udp') - voiceChatCount,
    voiceChatCount,
    hasPremium: meta.hasPremium === true || Math.max(tcp.max, udp.max) > FALLBACK_PLAYIT_TUNNEL_LIMIT,
    bothAtLimit: tcp.atLimit && udp.atLimit,
    // An unknown type counts as UDP, like most types.
    isAtLimit: (kind) =>
      (isTunnelType(kind) ? TUNNEL_KINDS[kind].quota : (['udp'] as const)).some(
        (protocol) => quotas[protocol].atLimit,
      ),
  };
}

/** The current quotas of the account. */
export function usePlayitLimits(): PlayitLimits {
  const tunnels = useTunnelsStore((state) => state.tunnels);
  const meta = useTunnelsStore((state) => state.meta);
  return useMemo(() => computePlayitLimits(tunnels, meta), [tunnels, meta]);
}
