const LEAST = 512;

/**
 * How much of a computer's memory servers may take, in megabytes. The free memory alone tells too little: systems fill
 * it with what they can drop at any time, and macOS with nearly all of it.
 */
export function usableMemory(platform: NodeJS.Platform, total: number, free: number): number {
  const share = (part: number) => Math.round(total * part);
  if (platform === 'darwin') return Math.max(LEAST, share(0.75) - share(0.1));
  const reserve = share(platform === 'win32' ? 0.15 : 0.2);
  return Math.max(LEAST, free - reserve, share(0.7) - reserve);
}
