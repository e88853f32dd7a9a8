import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Field } from '../../../ui/Field';
import { Input } from '../../../ui/Input';
import { Select } from '../../../ui/Select';

const WORLD_TYPES = [
  { value: 'default', label: 'setup.world.worldTypeDefault' },
  { value: 'flat', label: 'setup.world.worldTypeFlat' },
  { value: 'large_biomes', label: 'setup.world.worldTypeLargeBiomes', edition: 'java' },
  { value: 'amplified', label: 'setup.world.worldTypeAmplified', edition: 'java' },
  { value: 'legacy', label: 'setup.world.worldTypeLegacy', edition: 'bedrock' },
] as const;

const GAME_MODES = [
  { value: 'survival', label: 'setup.world.gameModeSurvival' },
  { value: 'creative', label: 'setup.world.gameModeCreative' },
  { value: 'adventure', label: 'setup.world.gameModeAdventure' },
  { value: 'spectator', label: 'setup.world.gameModeSpectator' },
] as const;

/** How the game makes a new world. Everything has a good answer already. */
export function NewWorldFields() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const edition = config.serverType === 'bedrock' ? 'bedrock' : 'java';
  const worldTypes = WORLD_TYPES.filter((type) => !('edition' in type) || type.edition === edition);
  return (
    <>
      <Field label={t('setup.world.worldSeed')}>
        <Input
          value={config.worldSeed ?? ''}
          placeholder={t('setup.world.worldSeedPlaceholder')}
          onChange={(event) => updateConfig({ worldSeed: event.target.value || undefined })}
        />
      </Field>
      <div className="grid gap-4 sm:grid-cols-2">
        <Field label={t('setup.world.worldType')}>
          <Select
            options={worldTypes.map(({ value, label }) => ({ value, label: t(label) }))}
            value={config.worldType ?? 'default'}
            onValueChange={(worldType) => updateConfig({ worldType })}
          />
        </Field>
        <Field label={t('setup.world.gameMode')}>
          <Select
            options={GAME_MODES.map(({ value, label }) => ({ value, label: t(label) }))}
            value={config.gamemode ?? 'survival'}
            onValueChange={(gamemode) => updateConfig({ gamemode })}
          />
        </Field>
      </div>
    </>
  );
}
