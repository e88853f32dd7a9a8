import { MemoryStick } from 'lucide-react';
import type { SystemInfo } from '#shared/types/contract/app/system-info';
import type { WizardConfig } from '#shared/types/wizard-config';
import { useTranslation } from '../../../../locales/useTranslation';
import { Card } from '../../../ui/Card';
import { Notice } from '../../../ui/Notice';
import { NumberField } from '../../../ui/NumberField';
import { Slider } from '../../../ui/Slider';
import { assessRam, LEAST_RAM, RAM_STEP, type RamRating, roundRam } from './ram-rules';

export const RATINGS = {
  insufficient: { tone: 'error', text: 'insufficient' },
  exceeds: { tone: 'error', text: 'exceeds' },
  optimal: { tone: 'success', text: 'optimal' },
  below: { tone: 'warning', text: 'below' },
  above: { tone: 'warning', text: 'above' },
} as const satisfies Record<RamRating, unknown>;

interface Props extends Pick<WizardConfig, 'ram' | 'serverType' | 'isModpack' | 'isModded'> {
  readonly systemInfo: SystemInfo;
  /** Gets whole steps only. */
  readonly onRamChange: (ram: number) => void;
}

/** How much memory a server gets, beside what is good for it and what this computer has to give. */
export function RamAllocation({ ram, systemInfo, onRamChange, ...server }: Props) {
  const { t } = useTranslation('setup');
  const { availableRam, totalRam } = systemInfo;
  const { kind, min, max, rating, zones } = assessRam(ram, server, systemInfo);
  const { tone, text } = RATINGS[rating];
  const bounds = { min: LEAST_RAM, max: Math.max(LEAST_RAM, totalRam), step: RAM_STEP };
  const change = (next: number) => onRamChange(roundRam(next));
  return (
    <Card className="flex flex-col gap-1.5 p-4">
      <div className="flex items-center justify-between gap-4">
        <span className="flex items-center gap-2.5 font-medium">
          <MemoryStick aria-hidden className="size-4 text-muted" />
          {t('setup.performance.ramLabel')}
        </span>
        <NumberField
          {...bounds}
          label={t('setup.performance.ramLabel')}
          value={ram}
          onValueChange={change}
          className="max-w-24"
        />
      </div>
      <Slider
        {...bounds}
        label={t('setup.performance.ramLabel')}
        value={ram}
        valueText={`${ram} MB`}
        onValueChange={change}
        zones={zones}
        scale={{
          min: t('setup.performance.ramMin'),
          max: t('setup.performance.ramTotal', { ram: totalRam }),
          mark: { at: availableRam, text: t('setup.performance.ramAvailable', { ram: availableRam }) },
        }}
      />
      {/* The longest text takes two lines. */}
      <div className="mt-1.5 min-h-13 border-t pt-3">
        <Notice form="line" tone={tone} title={t(`setup.performance.alert.${text}Title`)}>
          {t(`setup.performance.alert.${text}Desc`, { available: availableRam, min, max, type: kind })}
        </Notice>
      </div>
    </Card>
  );
}
