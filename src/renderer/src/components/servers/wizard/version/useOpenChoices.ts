import { useEffect, useMemo } from 'react';
import { versionsAllowedBy } from '#shared/rules/content-compatibility';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useWorldSetupStore } from '../../../../stores/useWorldSetupStore';
import { versionOfWorld } from './clash';
import { openChoices } from './open-choices';
import { useVersionLists } from './useVersionLists';

/**
 * The versions for the wizard's server. Whatever the user leaves open is chosen as soon as it is known what there is, and
 * chosen anew when the world, the pack or the mods change what fits.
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
