const MIN_MEGABYTES = 512;

/**
 * How much memory servers may use, in megabytes. The free memory alone is too low, because systems fill it
 * with caches, and macOS almost completely.
 */
export function usableMemory(platform: NodeJS.Platform, total: number, free: number): number {
  const share = (part: number) => Math.round(total * part);
  if (platform === 'darwin') return Math.max(MIN_MEGABYTES, share(0.75) - share(0.1));
  const reserve = share(platform === 'win32' ? 0.15 : 0.2);
  return Math.max(MIN_MEGABYTES, free - reserve, share(0.7) - reserve);
}
