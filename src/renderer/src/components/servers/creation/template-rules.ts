import type { SystemInfo } from '#shared/types/contract/app/system-info';

/** What the system keeps for itself, and the least that a server runs with, in megabytes. */
const RESERVE = 512;

/** The memory of a server that nobody has configured: what is suggested, or what this computer has to spare. */
export const getTemplateRam = (suggestedRam: number, { availableRam, totalRam }: SystemInfo): number =>
  Math.min(suggestedRam, Math.max(RESERVE, availableRam - RESERVE), totalRam);
