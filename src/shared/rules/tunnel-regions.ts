/** The regions in which the tunnel service can accept players, in the order of the menu. */
export const PLAYIT_CREATION_REGIONS = [
  'global',
  'north-america',
  'europe',
  'asia',
  'india',
  'south-america',
  'chile',
  'seattle-washington',
  'california',
  'denver-colorado',
  'dallas-texas',
  'chicago-illinois',
  'new-york',
  'miami',
  'atlanta',
  'united-kingdom',
  'germany',
  'sweden',
  'poland',
  'romania',
  'japan',
  'australia',
] as const;

export type PlayitCreationRegion = (typeof PLAYIT_CREATION_REGIONS)[number];

export const isPlayitCreationRegion = (value: unknown): value is PlayitCreationRegion =>
  (PLAYIT_CREATION_REGIONS as readonly unknown[]).includes(value);

/** The regions that the tunnel service calls by another name. */
const SERVICE_NAMES: Readonly<Record<string, string>> = { california: 'los-angeles-california' };

export const toServiceRegion = (region: string): string => SERVICE_NAMES[region] ?? region;

export const fromServiceRegion = (name: string): string =>
  Object.keys(SERVICE_NAMES).find((region) => SERVICE_NAMES[region] === name) ?? name;

/** The region in which this computer connects to the tunnel service: automatic or fixed. */
export type PlayitAgentRegion = 'automatic' | Exclude<PlayitCreationRegion, 'global'>;

export const isPlayitAgentRegion = (value: unknown): value is PlayitAgentRegion =>
  value === 'automatic' || (value !== 'global' && isPlayitCreationRegion(value));

/** Plain ports are available only in whole continents. */
const RAW_PORT_REGIONS: readonly string[] = PLAYIT_CREATION_REGIONS.slice(0, 6);

export const canUseTunnelRegion = (region: string, tunnelType: string | undefined): boolean =>
  (tunnelType !== 'raw-tcp' && tunnelType !== 'raw-tcp-udp') || RAW_PORT_REGIONS.includes(region);
