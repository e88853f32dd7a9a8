import { FLOODGATE_PLUGIN, isGeyserPlugin } from '#shared/rules/paper-plugins';
import type { SelectedPlugin, StoredServer } from '#shared/types/server-record';

type Content = Pick<StoredServer, 'serverType' | 'selectedPlugins' | 'required_mods'>;

/** Whether the plugins or required mods of a server include Geyser or Floodgate. */
function holds({ selectedPlugins = [], required_mods = [] }: Content, name: 'geyser' | 'floodgate') {
  const isPlugin = (plugin: SelectedPlugin) =>
    isGeyserPlugin(plugin) &&
    [plugin.slug, plugin.projectId, plugin.fileName].join(' ').toLowerCase().includes(name);
  const texts = required_mods.map((mod) =>
    [mod.name, mod.fileName, mod.id, mod.slug, mod.projectId, mod.versionId].join(' ').toLowerCase(),
  );
  return selectedPlugins.some(isPlugin) || texts.some((text) => text.includes(name));
}

/** Without Floodgate, Geyser admits only Bedrock players who also own the Java Edition. */
export const needsFloodgate = (server: Content): boolean =>
  server.serverType === 'paper' && holds(server, 'geyser') && !holds(server, 'floodgate');

export const withFloodgate = ({ selectedPlugins = [] }: Content): Pick<StoredServer, 'selectedPlugins'> => ({
  selectedPlugins: [...selectedPlugins, FLOODGATE_PLUGIN],
});
