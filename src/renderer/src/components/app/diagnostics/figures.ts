/** "2d 4h 17m". */
export function formatUptime(seconds: number | undefined): string {
  const minutes = Math.floor(Math.max(0, seconds ?? 0) / 60);
  const [days, hours] = [Math.floor(minutes / 1440), Math.floor(minutes / 60) % 24];
  return [days > 0 && `${days}d`, (days > 0 || hours > 0) && `${hours}h`, `${minutes % 60}m`]
    .filter(Boolean)
    .join(' ');
}

/** Rounded to one decimal place. */
const gigabytes = (value: number): string => `${(Math.round(value * 10) / 10).toFixed(1)} GB`;

export const formatMb = (mb: number): string => `${gigabytes(mb / 1024)} (${mb} MB)`;

export const formatBytes = (bytes: number | undefined): string =>
  bytes !== undefined && Number.isFinite(bytes) ? gigabytes(bytes / 1024 ** 3) : 'Unknown';

/** In whole percent, at most 100. */
export const shareOf = (part: number, whole: number | undefined): number =>
  whole ? Math.min(100, Math.max(0, Math.round((part / whole) * 100))) : 0;

/** The pre-release name in a version, such as "beta". */
export const stageOfVersion = (version: string): string | undefined =>
  ['Beta', 'Alpha', 'RC'].find((stage) => version.toLowerCase().includes(stage.toLowerCase()));
