import { type WorldType, worldTypeOf, worldTypesFor } from '#shared/rules/game-settings';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Field } from '../../../ui/Field';
import { Input } from '../../../ui/Input';
import { Select } from '../../../ui/Select';

const WORLD_TYPE_NAMES = {
  default: 'setup.world.worldTypeDefault',
  flat: 'setup.world.worldTypeFlat',
  large_biomes: 'setup.world.worldTypeLargeBiomes',
  amplified: 'setup.world.worldTypeAmplified',
  legacy: 'setup.world.worldTypeLegacy',
} as const satisfies Readonly<Record<WorldType, unknown>>;

const GAME_MODES = [
  { value: 'survival', label: 'setup.world.gameModeSurvival' },
  { value: 'creative', label: 'setup.world.gameModeCreative' },
  { value: 'adventure', label: 'setup.world.gameModeAdventure' },
  { value: 'spectator', label: 'setup.world.gameModeSpectator' },
] as const;

/** The settings of a new world. All have good defaults. */
export function NewWorldFields() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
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
            options={worldTypesFor(config.serverType).map((value) => ({
              value,
              label: t(WORLD_TYPE_NAMES[value]),
            }))}
            value={worldTypeOf(config)}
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
