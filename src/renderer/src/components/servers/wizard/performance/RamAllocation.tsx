import { MemoryStick } from 'lucide-react';
import type { SystemInfo } from '#shared/types/contract/app/system-info';
import type { WizardConfig } from '#shared/types/wizard-config';
import { useTranslation } from '../../../../locales/useTranslation';
import { Card } from '../../../ui/Card';
import { NumberField } from '../../../ui/NumberField';
import { RamSlider } from './RamSlider';
import { assessRam, MIN_RAM, RAM_STEP, roundRam } from './ram-rules';

interface Props extends Pick<WizardConfig, 'ram' | 'serverType' | 'isModpack' | 'isModded'> {
  readonly systemInfo: SystemInfo;
  /** Receives only multiples of the step. */
  readonly onRamChange: (ram: number) => void;
}

/** The memory of a server, with a recommendation and the memory of this computer. */
export function RamAllocation({ ram, systemInfo, onRamChange, ...server }: Props) {
  const { t } = useTranslation('setup');
  const bounds = { min: MIN_RAM, max: Math.max(MIN_RAM, systemInfo.totalRam), step: RAM_STEP };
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
          onValueChange={(next) => onRamChange(roundRam(next))}
          className="max-w-24"
        />
      </div>
      {/* The note below the slider has space for its longest text, which takes two lines. */}
      <RamSlider
        label={t('setup.performance.ramLabel')}
        ram={ram}
        assessment={assessRam(ram, server, systemInfo)}
        systemInfo={systemInfo}
        onRamChange={onRamChange}
        noteClass="mt-1.5 min-h-13 border-t pt-3"
      />
    </Card>
  );
}
