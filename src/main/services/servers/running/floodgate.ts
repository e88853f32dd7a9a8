import { FLOODGATE_PLUGIN, geyserPluginOf } from '#shared/rules/paper-plugins';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { StoredServer } from '#shared/types/server-record';

type Content = Pick<StoredServer, 'serverType' | 'selectedPlugins' | 'required_mods'>;

/** Whether the plugins or required mods of a server include Geyser or Floodgate. */
function holds({ selectedPlugins = [], required_mods = [] }: Content, name: 'geyser' | 'floodgate') {
  const texts = required_mods.map((mod) =>
    [mod.name, mod.fileName, mod.id, mod.slug, mod.projectId, mod.versionId].join(' ').toLowerCase(),
  );
  return (
    selectedPlugins.some((plugin) => geyserPluginOf(plugin) === name) ||
    texts.some((text) => text.includes(name))
  );
}

/** Without Floodgate, Geyser admits only Bedrock players who also own the Java Edition. */
export function needsFloodgate(server: Content): boolean {
  const enabledPlugins = server.selectedPlugins?.filter(({ enabled }) => enabled !== false);
  const runsGeyser = holds({ ...server, selectedPlugins: enabledPlugins }, 'geyser');
  return serverKindOf(server.serverType)?.content === 'plugins' && runsGeyser && !holds(server, 'floodgate');
}

export const withFloodgate = ({ selectedPlugins = [] }: Content): Pick<StoredServer, 'selectedPlugins'> => ({
  selectedPlugins: [...selectedPlugins, FLOODGATE_PLUGIN],
});
