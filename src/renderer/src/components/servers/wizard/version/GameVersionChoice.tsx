/*
 * Lets the user choose the game version of a new server and shows what stands in the way of a
 * choice. The config and the lists come from useDefaultChoices, a pick goes back into the config
 * store, and the next render works out from both whether there is a conflict or a problem with the
 * lists. A separate effect asks the host about Log4j and leaves the answer in the version selector
 * store, where VersionMark reads it.
 */
import { useEffect } from 'react';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { Field } from '../../../ui/Field';
import { choosingGame, offersGeyser, problemIn } from './choose-defaults';
import { GeyserSwitch } from './GeyserSwitch';
import { VERSION_SOURCES } from './sources';
import { useDefaultChoices } from './useDefaultChoices';
import { useGeyser } from './useGeyser';
import { useGeyserVersions } from './useVersionLists';
import { VersionField } from './VersionField';
import { VersionMark } from './VersionMark';
import { VersionProblem } from './VersionProblem';
import { findVersionConflict } from './version-conflict';

/** Checks whether the server needs protection from the Log4j vulnerability, and tells the user. */
function useLog4jNotice(): void {
  const { serverType, selectedMinecraftVersion } = useServerConfigStore((state) => state.config);
  useEffect(() => {
    const { setIsLog4jVulnerable } = useVersionSelectorStore.getState();
    // The earlier answer belongs to another version or type. Without this reset it would stay when
    // the next line returns early or when the host gives no answer.
    setIsLog4jVulnerable(false);
    if (!selectedMinecraftVersion || SERVER_KINDS[serverType].hasSafeLog) return;
    // Belongs to this run of the effect alone. The cleanup sets it to false as soon as the type or
    // version changes, so a slow answer for the previous version cannot overwrite the newer one.
    let isNewest = true;
    host()
      .isLog4jVulnerable(selectedMinecraftVersion)
      .then(
        (isVulnerable) => isNewest && setIsLog4jVulnerable(isVulnerable),
        () => {}, // without an answer, no protection is announced
      );
    return () => {
      isNewest = false;
    };
  }, [serverType, selectedMinecraftVersion]);
}

/** In a small window, the question about the chosen world is below the visible part. */
const bringIntoSight = (question: HTMLElement | null) => question?.scrollIntoView({ block: 'nearest' });

/**
 * The game version of the wizard's server, with all dependent choices. An imported world proposes its own
 * version, so the user has to choose the world first.
 */
export function GameVersionChoice() {
  const { t } = useTranslation('setup');
  const { updateConfig } = useServerConfigStore();
  const { config, lists, allows } = useDefaultChoices();
  const { label: geyserLabel, ...geyser } = useGeyser();
  const geyserVersions = useGeyserVersions();
  useLog4jNotice();
  const { selectedTab, importedWorldVersion } = useWorldSetupStore();
  const { serverType, selectedMinecraftVersion: game } = config;
  const chooseGame = (next: string) => {
    useVersionSelectorStore.getState().setVersionByHand(next);
    // choosingGame also decides which dependent choices survive the move. A Fabric loader, for
    // example, is kept when the game changes, while a Paper build is dropped.
    updateConfig(choosingGame(config, next, lists.programs));
  };
  const conflict = findVersionConflict(config);
  // A conflict hides any problem of the lists. The kind tells VersionProblem which fields it can
  // read.
  const problem = conflict ? ({ kind: 'conflict', ...conflict } as const) : problemIn(lists, game);
  const isImport = selectedTab === 'import';
  // For an import the field waits until a world is chosen, but a problem is shown even before
  // that. The return has to stay below the hooks, which React needs in the same order on each
  // render.
  if (!VERSION_SOURCES[serverType] || (isImport && !config.importedWorld && !problem)) return null;
  // An import needs the user's attention if there is a problem or the world names no version.
  // Because bringIntoSight is one constant function, React calls it when the element appears or
  // this flag changes, not on each render.
  const isAsked = isImport && (problem !== undefined || !importedWorldVersion);
  return (
    <div ref={isAsked ? bringIntoSight : undefined} className="flex scroll-mb-10 flex-col gap-1.5">
      <Field
        label={t('setup.world.minecraftVersion')}
        aside={
          !isImport && offersGeyser(serverType, lists, allows, geyserVersions)
            ? t('setup.world.minecraftVersionGeyser')
            : undefined
        }
      >
        <VersionField
          serverType={serverType}
          lists={lists}
          game={game}
          onGameChange={chooseGame}
          programs={config}
          onProgramChange={(field, value) => updateConfig({ [field]: value })}
          allows={allows}
          mark={<VersionMark />}
        >
          {geyserLabel && <GeyserSwitch key="geyser" label={geyserLabel} {...geyser} />}
        </VersionField>
      </Field>
      {problem && <VersionProblem problem={problem} />}
    </div>
  );
}
