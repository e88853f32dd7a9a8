import { editionOf, serverKindOf } from '#shared/rules/server-kinds';
import type { SystemInfo } from '#shared/types/contract/app/system-info';
import type { WizardConfig } from '#shared/types/wizard-config';
import type { SliderZone } from '../../../ui/Slider';

/** All values are in megabytes. */
export const MIN_RAM = 512;
export const RAM_STEP = 512;

/** The useful range of memory for each kind of server. */
const RAM_RECOMMENDATIONS = {
  vanilla: { min: 3072, max: 4096 },
  paper: { min: 6144, max: 8192 },
  modded: { min: 8192, max: 12288 },
  bedrock: { min: 2048, max: 4096 },
} as const;

type RamKind = keyof typeof RAM_RECOMMENDATIONS;

type Server = Pick<WizardConfig, 'serverType' | 'isModpack' | 'isModded'>;

function ramKindOf({ serverType, isModpack, isModded }: Server): RamKind {
  if (isModpack || isModded) return 'modded';
  if (editionOf(serverType) === 'bedrock') return 'bedrock';
  return serverKindOf(serverType)?.content === 'plugins' ? 'paper' : 'vanilla';
}

/** The default for a new server. */
export function recommendedRam(server: Server): number {
  const { min, max } = RAM_RECOMMENDATIONS[ramKindOf(server)];
  return Math.round((min + max) / 2);
}

/**
 * "insufficient": this computer has less free memory than recommended. "exceeds": the amount is more than
 * what is free. The others compare the amount with the recommended range.
 */
export type RamRating = 'insufficient' | 'exceeds' | 'optimal' | 'below' | 'above';

export interface RamAssessment {
  readonly kind: RamKind;
  readonly min: number;
  readonly max: number;
  readonly rating: RamRating;
  readonly zones: readonly SliderZone[];
}

/** Rates an amount of memory for a server on this computer. */
export function assessRam(
  ram: number,
  server: Server,
  { availableRam, totalRam }: SystemInfo,
): RamAssessment {
  const kind = ramKindOf(server);
  const { min, max } = RAM_RECOMMENDATIONS[kind];
  const rate = (): RamRating => {
    if (min > availableRam) return 'insufficient';
    if (ram > availableRam) return 'exceeds';
    if (ram < min) return 'below';
    return ram > max ? 'above' : 'optimal';
  };
  const reachable: readonly SliderZone[] =
    min > availableRam
      ? []
      : [
          { to: min, tone: 'fair' },
          { to: Math.min(max, availableRam), tone: 'good' },
        ];
  const zones = [...reachable, { to: availableRam, tone: 'fair' }, { to: totalRam, tone: 'bad' }] as const;
  return {
    kind,
    min,
    max,
    rating: rate(),
    zones: zones.filter(({ to }, at) => to > (zones[at - 1]?.to ?? 0)),
  };
}

/** Rounds to the nearest valid amount. */
export const roundRam = (ram: number): number => Math.max(MIN_RAM, Math.round(ram / RAM_STEP) * RAM_STEP);
