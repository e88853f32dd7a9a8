import type { CurseForgeMod, ModrinthMod, PluginRow, PrepareRequest } from '../types/prepare-request';
import type { SelectedPlugin } from '../types/server-record';

const GEYSER_PLUGIN: SelectedPlugin = {
  pluginSource: 'custom',
  projectId: 'geyser-spigot',
  slug: 'geyser',
  name: 'Geyser',
  versionId: '',
  fileName: 'Geyser-Spigot.jar',
};

export const FLOODGATE_PLUGIN: SelectedPlugin = {
  pluginSource: 'custom',
  projectId: 'floodgate-spigot',
  slug: 'floodgate',
  name: 'Floodgate',
  versionId: '',
  fileName: 'Floodgate-Spigot.jar',
  iconUrl: 'https://cdn.modrinth.com/data/bWrNNfkb/icon.png',
};

/**
 * Geyser and Floodgate are always downloaded from their own service, even when the user has chosen them from a
 * catalogue.
 */
export const FIXED_GEYSER_PLUGIN_ROWS: readonly SelectedPlugin[] = [GEYSER_PLUGIN, FLOODGATE_PLUGIN];

/** What the names of Geyser's and Floodgate's own files consist of, besides version numbers. */
const OWN_WORDS =
  /geyser(mc)?|floodgate|spigot|bukkit|paper|fabric|neo-?forge|snapshot|build|(b|v|mc)(?=\d)|\.jar$/gi;

/** Whether a name or file name is that of Geyser or Floodgate. Their add-ons have names such as "GeyserUtils". */
export const isGeyserName = (name: string | number = ''): boolean =>
  /geyser|floodgate/i.test(`${name}`) && !/[a-z]/i.test(`${name}`.replace(OWN_WORDS, ''));

/** Whether a plugin is Geyser or Floodgate. */
export const isGeyserPlugin = ({ slug, projectId, fileName }: PluginRow): boolean =>
  [slug, projectId, fileName].some((name) => isGeyserName(name));

/** Which of the two a plugin is. */
export const geyserPluginOf = (plugin: PluginRow): 'geyser' | 'floodgate' | undefined => {
  if (!isGeyserPlugin(plugin)) return undefined;
  const names = [plugin.slug, plugin.projectId, plugin.fileName].join(' ');
  return /floodgate/i.test(names) ? 'floodgate' : 'geyser';
};

export const normalizeGeyserPluginSelection = <Row extends PluginRow>(
  plugins: readonly Row[],
): readonly (Row | SelectedPlugin)[] =>
  plugins.some(isGeyserPlugin)
    ? [...plugins.filter((plugin) => !isGeyserPlugin(plugin)), ...FIXED_GEYSER_PLUGIN_ROWS]
    : plugins;

/** In the format of the server's record. */
interface ChosenPlugin extends SelectedPlugin {
  /** The file id on CurseForge. */
  readonly fileID?: number;
}

const text = (value: string | number | null | undefined): string => String(value ?? '');

const selectedRow = (plugin: PluginRow): ChosenPlugin => ({
  pluginSource: (plugin.pluginSource ?? 'modrinth') as SelectedPlugin['pluginSource'],
  projectId: text(plugin.projectId),
  slug: text(plugin.slug ?? plugin.projectId),
  name: text(plugin.name),
  versionId: text(plugin.versionId),
  fileName: text(plugin.fileName),
  fileUrl: plugin.fileUrl,
  sha512: plugin.sha512,
  iconUrl: plugin.iconUrl,
  gameVersion: plugin.gameVersion,
  supportedMcVersions: plugin.supportedMcVersions,
  enabled: plugin.enabled,
});

const modrinthRow = (mod: ModrinthMod, gameVersion: string): ChosenPlugin => ({
  pluginSource: 'modrinth',
  projectId: text(mod.id),
  slug: text(mod.slug).trim() || text(mod.id),
  name: text(mod.name),
  versionId: text(mod.versionId),
  fileName: text(mod.fileName),
  fileUrl: text(mod.fileUrl).trim() || undefined,
  sha512: mod.sha512,
  iconUrl: mod.icon_url,
  gameVersion: mod.mcVersion || gameVersion,
  supportedMcVersions: mod.supportedMcVersions,
});

const curseForgeRow = (mod: CurseForgeMod, gameVersion: string): ChosenPlugin => ({
  pluginSource: 'curseforge',
  projectId: text(mod.projectId),
  slug: text(mod.slug ?? mod.projectId),
  name: text(mod.modName),
  versionId: text(mod.fileID),
  fileName: text(mod.fileName),
  fileUrl: text(mod.downloadUrl).trim() || undefined,
  iconUrl: mod.icon_url,
  gameVersion: mod.mcVersion || gameVersion,
  supportedMcVersions: mod.supportedMcVersions,
  fileID: Number(mod.fileID) > 0 ? Number(mod.fileID) : undefined,
});

/** All plugins chosen for a new Paper server, without duplicate files. */
export function buildPreparePluginRows(gameVersion: string, request: PrepareRequest): ChosenPlugin[] {
  const rows = [
    ...normalizeGeyserPluginSelection(request.selectedPlugins ?? []).map(selectedRow),
    ...(request.additionalMods ?? []).map((mod) => modrinthRow(mod, gameVersion)),
    ...(request.curseForgeAdditionalMods ?? []).map((mod) => curseForgeRow(mod, gameVersion)),
  ];
  const files = new Map<string, ChosenPlugin>();
  for (const row of rows) {
    const key = JSON.stringify([row.pluginSource, row.projectId, row.fileName?.toLowerCase()]);
    if (row.fileName && !files.has(key)) files.set(key, row);
  }
  return [...files.values()];
}
