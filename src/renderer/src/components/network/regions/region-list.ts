import { getTunnelPingTargetId, type PingTargetId } from '#shared/rules/playit-ping';
import {
  canUseTunnelRegion,
  PLAYIT_CREATION_REGIONS,
  type PlayitCreationRegion,
} from '#shared/rules/tunnel-regions';

/** Milliseconds, or the state of the measurement while there is no result. */
export type Latency = number | 'testing' | 'failed';
export type Latencies = Readonly<Partial<Record<PingTargetId, Latency>>>;

export const latencyOf = (region: string | null, latencies: Latencies): Latency | undefined =>
  latencies[getTunnelPingTargetId(region)];

const rankOf = (latency: Latency | undefined): number => {
  if (typeof latency === 'number') return latency;
  return latency === 'failed' ? Number.POSITIVE_INFINITY : Number.MAX_VALUE;
};

interface RegionGroup {
  /** Why none of these regions can be chosen. */
  readonly obstacle?: 'premium' | 'kind';
  readonly regions: readonly PlayitCreationRegion[];
}

/**
 * The regions without the global one, which supports every tunnel. Available regions come first, and in each
 * group the fastest; then those not measured, in the order of the table, and at last those that do not
 * answer.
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
