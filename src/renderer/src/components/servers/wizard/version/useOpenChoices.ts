import { useEffect, useMemo } from 'react';
import { versionsAllowedBy } from '#shared/rules/content-compatibility';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { versionOfWorld } from './clash';
import { openChoices } from './open-choices';
import { useVersionLists } from './useVersionLists';

/**
 * The versions for the wizard's server. Open choices are made automatically when the lists have loaded, and again when the
 * world, the modpack or the mods change.
 */
export function useOpenChoices() {
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, selectedMinecraftVersion } = config;
  const lists = useVersionLists(serverType, selectedMinecraftVersion);
  const allows = useMemo(() => versionsAllowedBy(config), [config]);
  const importedWorldVersion = useWorldSetupStore((state) => state.importedWorldVersion);
  // A wrong guess would damage the world.
  const isForUserToSay = config.importedWorld && !importedWorldVersion && !selectedMinecraftVersion;
  useEffect(() => {
    if (isForUserToSay) return;
    const change = openChoices(config, lists, versionOfWorld(config) ? () => true : allows);
    if (change) updateConfig(change);
  });
  return { config, lists, allows };
}
