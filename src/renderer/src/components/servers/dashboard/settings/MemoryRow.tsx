import { useTranslation } from '../../../../locales/useTranslation';
import { usePerformanceSettingsStore } from '../../../../stores/usePerformanceSettingsStore';
import { Notice } from '../../../ui/Notice';
import { SettingRow } from '../../../ui/SettingRow';
import { Slider } from '../../../ui/Slider';
import { RATINGS } from '../../wizard/performance/RamAllocation';
import { assessRam, LEAST_RAM, RAM_STEP, roundRam } from '../../wizard/performance/ram-rules';
import { useRecordSetting, useServerSettings } from './settings-context';

/** How much memory the server gets. */
export function MemoryRow() {
  const { t } = useTranslation(['dashboard', 'setup']);
  const { server } = useServerSettings();
  const { value: ram, changed, change } = useRecordSetting('ram');
  const systemInfo = usePerformanceSettingsStore((state) => state.systemInfo);
  const { availableRam, totalRam } = systemInfo;
  const type = server.serverType ?? 'vanilla';
  const isModded = type !== 'vanilla' && type !== 'paper';
  const assessment = assessRam(ram, { serverType: type, isModpack: server.isModpack, isModded }, systemInfo);
  const { kind, min, max, rating, zones } = assessment;
  const { tone, text } = RATINGS[rating];
  return (
    <SettingRow
      label={t('ramAllocation.memorySlider')}
      explanation={t('ramAllocation.memorySliderDesc')}
      low
      stacked
      changed={changed}
    >
      <div className="relative flex flex-col">
        <strong className="absolute -top-6.5 right-0 font-semibold tabular-nums">{ram} MB</strong>
        <Slider
          min={LEAST_RAM}
          max={Math.max(LEAST_RAM, totalRam)}
          step={RAM_STEP}
          value={ram}
          valueText={`${ram} MB`}
          onValueChange={(next) => change(roundRam(next))}
          zones={zones}
          scale={{
            min: t('setup.performance.ramMin'),
            max: t('setup.performance.ramTotal', { ram: totalRam }),
            mark: { at: availableRam, text: t('setup.performance.ramAvailable', { ram: availableRam }) },
          }}
        />
        {/* The longest text takes three lines in a narrow card: nothing moves while the handle does. */}
        <Notice
          form="line"
          tone={tone}
          title={t(`setup.performance.alert.${text}Title`)}
          className="mt-2 min-h-15"
        >
          {t(`setup.performance.alert.${text}Desc`, { available: availableRam, min, max, type: kind })}
        </Notice>
      </div>
    </SettingRow>
  );
}
