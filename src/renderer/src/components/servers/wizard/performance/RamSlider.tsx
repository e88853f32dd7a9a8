import type { SystemInfo } from '#shared/types/contract/app/system-info';
import { useTranslation } from '../../../../locales/useTranslation';
import { Notice } from '../../../ui/Notice';
import { Slider } from '../../../ui/Slider';
import { MIN_RAM, RAM_STEP, type RamAssessment, type RamRating, roundRam } from './ram-rules';

const RATINGS = {
  insufficient: { tone: 'error', text: 'insufficient' },
  exceeds: { tone: 'error', text: 'exceeds' },
  optimal: { tone: 'success', text: 'optimal' },
  below: { tone: 'warning', text: 'below' },
  above: { tone: 'warning', text: 'above' },
} as const satisfies Record<RamRating, unknown>;

interface Props {
  /** The accessible name, when nothing around the slider names it. */
  readonly label?: string;
  readonly ram: number;
  readonly assessment: RamAssessment;
  readonly systemInfo: SystemInfo;
  /** Receives only multiples of the step. */
  readonly onRamChange: (ram: number) => void;
  /** Classes of the text below the slider. */
  readonly noteClass: string;
}

/** Chooses an amount of memory, and rates it for the server and this computer. */
export function RamSlider({ label, ram, assessment, systemInfo, onRamChange, noteClass }: Props) {
  const { t } = useTranslation('setup');
  const { availableRam, totalRam } = systemInfo;
  const { kind, min, max, rating, zones } = assessment;
  const { tone, text } = RATINGS[rating];
  return (
    <>
      <Slider
        min={MIN_RAM}
        max={Math.max(MIN_RAM, totalRam)}
        step={RAM_STEP}
        label={label}
        value={ram}
        valueText={`${ram} MB`}
        onValueChange={(next) => onRamChange(roundRam(next))}
        zones={zones}
        scale={{
          min: t('setup.performance.ramMin'),
          max: t('setup.performance.ramTotal', { ram: totalRam }),
          mark: { at: availableRam, text: t('setup.performance.ramAvailable', { ram: availableRam }) },
        }}
      />
      {/* A constant height, so that nothing moves while the user drags the handle. */}
      <div className={noteClass}>
        <Notice form="line" tone={tone} title={t(`setup.performance.alert.${text}Title`)}>
          {t(`setup.performance.alert.${text}Desc`, { available: availableRam, min, max, type: kind })}
        </Notice>
      </div>
    </>
  );
}
