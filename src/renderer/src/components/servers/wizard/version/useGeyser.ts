import { useCallback, useEffect, useState } from 'react';
import { toast } from 'sonner';
import {
  hasGeyserForOtherGame,
  isGeyserCompatible,
  wantsGeyser,
  withGeyserMods,
  withGeyserPlugins,
  withoutGeyser,
} from '#shared/rules/geyser-compatibility';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { failureText, longTextOptions } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { VERSION_SOURCES } from './sources';
import { useGeyserVersions } from './useVersionLists';

const currentConfig = () => useServerConfigStore.getState().config;

/** Whether Bedrock players can join the wizard's server, and the function to change that. */
export function useGeyser() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, selectedMinecraftVersion: game } = config;
  const versions = useGeyserVersions();
  const [isBusy, setIsBusy] = useState(false);
  const label = VERSION_SOURCES[serverType]?.geyser;
  const fits = game !== undefined && isGeyserCompatible(serverType, game, versions);
  const isWanted = wantsGeyser(config);

  /** Mods support one game version each, so the right files have to be found first. */
  const addMods = useCallback(
    async (mcVersion: string) => {
      const isStillAsked = () =>
        currentConfig().serverType === serverType && currentConfig().selectedMinecraftVersion === mcVersion;
      setIsBusy(true);
      try {
        const answer = await host().ipc.invoke(IPC_CHANNELS.RESOLVE_MODRINTH_GEYSER_MODS, {
          loader: serverType,
          mcVersion,
        });
        if (!isStillAsked()) return;
        const isFound = answer.success && answer.mods.length > 0;
        updateConfig(isFound ? withGeyserMods(currentConfig(), answer.mods) : withoutGeyser(currentConfig()));
        if (isFound) return;
        const why = answer.success ? t('setup.version.noGeyserBuild') : failureText(answer);
        toast.error(t('setup.version.geyserSetupFailed'), longTextOptions(why));
      } finally {
        setIsBusy(false);
      }
    },
    [serverType, updateConfig, t],
  );

  const isForOtherGame = game !== undefined && hasGeyserForOtherGame(config, game);
  useEffect(() => {
    if (!label || !game || !isWanted) return;
    // A version that Geyser does not support removes it; for another one, the matching builds are added.
    if (!fits) updateConfig(withoutGeyser(currentConfig()));
    else if (isForOtherGame) void addMods(game);
  }, [label, game, isWanted, fits, isForOtherGame, updateConfig, addMods]);

  return {
    /** The text with the name of the server type; undefined if Geyser does not support the server. */
    label: fits ? label : undefined,
    isWanted,
    isBusy,
    change: (wanted: boolean) => {
      if (!wanted) updateConfig(withoutGeyser(config));
      else if (SERVER_KINDS[serverType].content === 'plugins') updateConfig(withGeyserPlugins(config));
      else if (game) void addMods(game);
    },
  };
}
