/**
 * The locations of the tunnel service with a latency test, each with its regions. Between equal latencies, the first
 * one wins.
 */
const PLACES = {
  GlobalAnycast: ['global'],
  NorthAmerica: ['north-america'],
  Europe: ['europe'],
  Asia: ['asia'],
  India: ['india'],
  SouthAmerica: ['south-america'],
  Chile: ['chile'],
  SeattleWashington: ['seattle-washington'],
  LosAngelesCalifornia: ['california', 'los-angeles-california'],
  DenverColorado: ['denver-colorado'],
  DallasTexas: ['dallas-texas'],
  ChicagoIllinois: ['chicago-illinois'],
  NewYork: ['new-york'],
  Miami: ['miami'],
  Atlanta: ['atlanta'],
  UnitedKingdom: ['united-kingdom'],
  Germany: ['germany'],
  Sweden: ['sweden'],
  Poland: ['poland'],
  Romania: ['romania'],
  Japan: ['japan'],
  Australia: ['australia'],
} as const satisfies Record<string, readonly string[]>;

export type PingTargetId = keyof typeof PLACES;

export const PING_TARGET_IDS = Object.keys(PLACES) as readonly PingTargetId[];

export const isPingTargetId = (value: unknown): value is PingTargetId =>
  typeof value === 'string' && Object.hasOwn(PLACES, value);

/** The location to test for a region. Unknown regions use the nearest location. */
export function getTunnelPingTargetId(region: string | null | undefined): PingTargetId {
  const isOf = (id: PingTargetId) => (PLACES[id] as readonly string[]).includes(region ?? '');
  return PING_TARGET_IDS.find(isOf) ?? 'GlobalAnycast';
}

interface Measured {
  readonly latencyAvg: number;
  readonly error?: string;
}

/** The location with the lowest latency among those that responded. */
export function getBestTargetId(
  results: Readonly<Partial<Record<PingTargetId, Measured>>>,
): PingTargetId | null {
  let best: PingTargetId | null = null;
  let latency = Number.POSITIVE_INFINITY;
  for (const id of PING_TARGET_IDS) {
    const result = results[id];
    if (!result || result.error || !(result.latencyAvg < latency)) continue;
    best = id;
    latency = result.latencyAvg;
  }
  return best;
}
