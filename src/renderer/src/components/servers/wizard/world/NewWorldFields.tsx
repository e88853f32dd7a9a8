/*
 * Edits the seed, world type and game mode of a world still to be created. The fields keep no
 * state: they read the wizard's config and write each change back to it at once. The server type
 * decides which world types and game modes are offered, and the shared rules derive the selected
 * value from the whole config.
 */
import {
  type GameMode,
  gameModeOf,
  gameModesFor,
  type WorldType,
  worldTypeOf,
  worldTypesFor,
} from '#shared/rules/game-settings';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { Field } from '../../../ui/Field';
import { Input } from '../../../ui/Input';
import { Select } from '../../../ui/Select';

/**
 * The satisfies clause makes a world type without a name a compile error, while `as const` keeps
 * the exact translation keys for t.
 */
const WORLD_TYPE_NAMES = {
  default: 'setup.world.worldTypeDefault',
  flat: 'setup.world.worldTypeFlat',
  large_biomes: 'setup.world.worldTypeLargeBiomes',
  amplified: 'setup.world.worldTypeAmplified',
  legacy: 'setup.world.worldTypeLegacy',
} as const satisfies Readonly<Record<WorldType, unknown>>;

/**
 * Complete for the same reason. The keys are lower case here, unlike the game modes of existing
 * worlds in MinecraftWorldSelector.
 */
const GAME_MODE_NAMES = {
  survival: 'setup.world.gameModeSurvival',
  creative: 'setup.world.gameModeCreative',
  adventure: 'setup.world.gameModeAdventure',
  spectator: 'setup.world.gameModeSpectator',
} as const satisfies Readonly<Record<GameMode, unknown>>;

/** The settings of a new world. All have good defaults. */
export function NewWorldFields() {
  const { t } = useTranslation('setup');
  // An emptied seed is stored as undefined, not as an empty text, and turned back into one for
  // display.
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
            options={gameModesFor(config.serverType).map((value) => ({
              value,
              label: t(GAME_MODE_NAMES[value]),
            }))}
            value={gameModeOf(config)}
            onValueChange={(gamemode) => updateConfig({ gamemode })}
          />
        </Field>
      </div>
    </>
  );
}
