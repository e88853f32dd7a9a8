/** Where the tunnel service can let players in, in the order in which they are offered. */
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
