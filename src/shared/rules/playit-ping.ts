/**
 * The places of the tunnel service whose distance can be measured, each with the regions it stands for. Their order
 * decides between places that are equally near.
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

/** What has to be measured for a region. Every unknown one is reached through the nearest place. */
export function getTunnelPingTargetId(region: string | null | undefined): PingTargetId {
  const isOf = (id: PingTargetId) => (PLACES[id] as readonly string[]).includes(region ?? '');
  return PING_TARGET_IDS.find(isOf) ?? 'GlobalAnycast';
}

interface Measured {
  readonly latencyAvg: number;
  readonly error?: string;
}

/** The nearest place among those that answered. */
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
