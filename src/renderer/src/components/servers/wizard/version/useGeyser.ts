import { useCallback, useEffect } from 'react';
import { toast } from 'sonner';
import {
  hasGeyserForOtherGame,
  isGeyserCompatible,
  wantsGeyser,
  withGeyserPlugins,
  withoutGeyser,
} from '#shared/rules/geyser-compatibility';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { failureText, longTextOptions } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { addGeyserMods, useIsSearchingGeyser } from './geyser-search';
import { VERSION_SOURCES } from './sources';
import { useGeyserVersions } from './useVersionLists';

const currentConfig = () => useServerConfigStore.getState().config;

/** Whether Bedrock players can join the wizard's server, and the function to change that. */
export function useGeyser() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, selectedMinecraftVersion: game } = config;
  const versions = useGeyserVersions();
  const isBusy = useIsSearchingGeyser();
  const label = VERSION_SOURCES[serverType]?.geyser;
  const fits = game !== undefined && isGeyserCompatible(serverType, game, versions);
  const isWanted = wantsGeyser(config);
  const tellFailure = useCallback(
    (reason?: unknown) => {
      const why = reason === undefined ? t('setup.version.noGeyserBuild') : failureText(reason);
      toast.error(t('setup.version.geyserSetupFailed'), longTextOptions(why));
    },
    [t],
  );

  const isForOtherGame = game !== undefined && hasGeyserForOtherGame(config, game);
  useEffect(() => {
    if (!label || !game || !isWanted) return;
    // A version that Geyser does not support removes it; for another one, the matching builds are added.
    if (!fits) updateConfig(withoutGeyser(currentConfig()));
    else if (isForOtherGame) addGeyserMods(tellFailure);
  }, [label, game, isWanted, fits, isForOtherGame, updateConfig, tellFailure]);

  return {
    /** The text with the name of the server type; undefined if Geyser does not support the server. */
    label: fits ? label : undefined,
    isWanted: isWanted || isBusy,
    isBusy,
    change: (isOn: boolean) => {
      if (!isOn) updateConfig(withoutGeyser(config));
      else if (SERVER_KINDS[serverType].content === 'plugins') updateConfig(withGeyserPlugins(config));
      else addGeyserMods(tellFailure);
    },
  };
}
