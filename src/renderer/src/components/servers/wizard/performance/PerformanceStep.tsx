/*
 * Puts together the fields of this step and fills in missing defaults. The values live in the
 * configuration store: the step passes them down and writes changes back, while the name field and
 * the services use the store themselves. Two effects supply the memory and the folder when the
 * configuration has no usable value.
 */
import { useEffect } from 'react';
import { editionOf } from '#shared/rules/server-kinds';
import { useTranslation } from '../../../../locales/useTranslation';
import { useSystemInfo } from '../../../../stores/usePerformanceSettingsStore';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useUserPreferencesSelector } from '../../../../stores/useUserPreferencesGlobalStore';
import { StepHeading } from '../StepHeading';
import { ConnectedServices } from './ConnectedServices';
import { RamAllocation } from './RamAllocation';
import { MIN_RAM, recommendedRam } from './ram-rules';
import { SaveLocation } from './SaveLocation';
import { ServerNameField } from './ServerNameField';

/** The step for the server's name, folder, memory and optional services. */
export function PerformanceStep() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const systemInfo = useSystemInfo();
  const usualFolder = useUserPreferencesSelector((preferences) => preferences.defaultServerDirectory);
  const { ram, serverType, isModpack, isModded, baseServerDirectory } = config;

  // Replaces only an amount below the minimum, so a valid choice survives a change of server type.
  // A vanilla server gets 3584, the middle of 3072 and 4096. The result is above the minimum, so
  // the effect settles after one write. It also runs for Bedrock, where no memory control is
  // shown.
  useEffect(() => {
    if (ram < MIN_RAM) updateConfig({ ram: recommendedRam({ serverType, isModpack, isModded }) });
  }, [ram, serverType, isModpack, isModded, updateConfig]);
  // Fills only an empty folder, and runs again if the preference becomes known later.
  useEffect(() => {
    if (!baseServerDirectory && usualFolder) updateConfig({ baseServerDirectory: usualFolder });
  }, [baseServerDirectory, usualFolder, updateConfig]);

  return (
    <>
      <StepHeading title={t('setup.performance.title')} subtitle={t('setup.performance.subtitle')} />
      {/* Reserves a line below both fields for messages. */}
      <div className="grid min-h-20 items-start gap-x-6 gap-y-4 md:grid-cols-2">
        <ServerNameField />
        <SaveLocation
          serverType={serverType}
          folder={baseServerDirectory ?? ''}
          onFolderChange={(picked) => updateConfig({ baseServerDirectory: picked })}
        />
      </div>
      {/* Bedrock servers have no memory setting. */}
      {editionOf(serverType) !== 'bedrock' && (
        <RamAllocation
          ram={ram}
          serverType={serverType}
          isModpack={isModpack}
          isModded={isModded}
          systemInfo={systemInfo}
          onRamChange={(next) => updateConfig({ ram: next })}
        />
      )}
      <ConnectedServices />
    </>
  );
}
