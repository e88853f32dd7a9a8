import { useEffect, useMemo } from 'react';
import { versionsAllowedBy } from '#shared/rules/content-compatibility';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { chooseDefaults } from './choose-defaults';
import { useVersionLists } from './useVersionLists';
import { versionOfWorld } from './version-conflict';

/**
 * The versions for the wizard's server. Open choices are made automatically when the lists have loaded, and
 * again when the world, the modpack or the mods change.
 */
export function useDefaultChoices() {
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, selectedMinecraftVersion } = config;
  const lists = useVersionLists(serverType, selectedMinecraftVersion);
  const allows = useMemo(() => versionsAllowedBy(config), [config]);
  const importedWorldVersion = useWorldSetupStore((state) => state.importedWorldVersion);
  // A wrong guess would damage the world.
  const mustUserChoose = config.importedWorld && !importedWorldVersion && !selectedMinecraftVersion;
  useEffect(() => {
    if (mustUserChoose) return;
    // Mods must not change the version of an imported world.
    const change = chooseDefaults(config, lists, versionOfWorld(config) ? () => true : allows);
    if (change) updateConfig(change);
  });
  return { config, lists, allows };
}
