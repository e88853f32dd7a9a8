/*
 * Shows the memory setting of a server as a slider with its value in MB above it. The value comes
 * from the record settings and goes back through their change function, while assessRam judges it
 * by the server's type, its mods and the computer's system information.
 */
import { serverKindOf } from '#shared/rules/server-kinds';
import { useTranslation } from '../../../../locales/useTranslation';
import { useSystemInfo } from '../../../../stores/usePerformanceSettingsStore';
import { SettingRow } from '../../../ui/SettingRow';
import { RamSlider } from '../../wizard/performance/RamSlider';
import { assessRam } from '../../wizard/performance/ram-rules';
import { useRecordSetting, useServerSettings } from './settings-context';

export function MemoryRow() {
  const { t } = useTranslation('dashboard');
  const { server } = useServerSettings();
  const { value: ram, changed, change } = useRecordSetting('ram');
  const systemInfo = useSystemInfo();
  // A record without a type is judged as vanilla.
  const type = server.serverType ?? 'vanilla';
  // A type without a known kind counts as not modded, because the comparison with undefined is
  // false.
  const isModded = serverKindOf(type)?.content === 'mods';
  const assessment = assessRam(ram, { serverType: type, isModpack: server.isModpack, isModded }, systemInfo);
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
        {/* The note below the slider has space for its longest text: three lines in a narrow card. */}
        <RamSlider
          ram={ram}
          assessment={assessment}
          systemInfo={systemInfo}
          onRamChange={change}
          noteClass="mt-2 min-h-15"
        />
      </div>
    </SettingRow>
  );
}
