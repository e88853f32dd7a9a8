import type { SystemInfo } from '#shared/types/contract/app/system-info';

/** Megabytes reserved for the system, and also the minimum for a server. */
const RESERVE = 512;

/**
 * The memory of a server created from a template: the suggested amount, limited by what this computer has
 * free.
 */
export const getTemplateRam = (suggestedRam: number, { availableRam, totalRam }: SystemInfo): number =>
  Math.min(suggestedRam, Math.max(RESERVE, availableRam - RESERVE), totalRam);
