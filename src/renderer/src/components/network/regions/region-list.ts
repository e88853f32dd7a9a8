import { getTunnelPingTargetId, type PingTargetId } from '#shared/rules/playit-ping';
import {
  canUseTunnelRegion,
  PLAYIT_CREATION_REGIONS,
  type PlayitCreationRegion,
} from '#shared/rules/tunnel-regions';

/** How far away a place is, in milliseconds, or what is known about that while there is no figure. */
export type Latency = number | 'testing' | 'failed';
export type Latencies = Readonly<Partial<Record<PingTargetId, Latency>>>;

export const latencyOf = (region: string | null, latencies: Latencies): Latency | undefined =>
  latencies[getTunnelPingTargetId(region)];

const rankOf = (latency: Latency | undefined): number => {
  if (typeof latency === 'number') return latency;
  return latency === 'failed' ? Number.POSITIVE_INFINITY : Number.MAX_VALUE;
};

interface RegionGroup {
  /** Why none of them can be chosen. */
  readonly obstacle?: 'premium' | 'kind';
  readonly regions: readonly PlayitCreationRegion[];
}

/**
 * The regions beside the global one, which every tunnel can use: those that can be chosen first, and in each group the
 * fastest first. What was not measured keeps its place in the table; what does not answer comes last.
 */
export function regionGroups(
  tunnelTypes: readonly string[],
  hasPremium: boolean,
  latencies: Latencies,
): readonly RegionGroup[] {
  const regions = PLAYIT_CREATION_REGIONS.slice(1).sort((one, other) => {
    const [rank, otherRank] = [one, other].map((region) => rankOf(latencyOf(region, latencies)));
    return rank === otherRank ? 0 : Number(rank) - Number(otherRank);
  });
  if (!hasPremium) return [{ obstacle: 'premium', regions }];
  const isFit = (region: string) => tunnelTypes.every((kind) => canUseTunnelRegion(region, kind));
  const groups: readonly RegionGroup[] = [
    { regions: regions.filter(isFit) },
    { obstacle: 'kind', regions: regions.filter((region) => !isFit(region)) },
  ];
  return groups.filter((group) => group.regions.length > 0);
}
