/*
 * Turns the plugin choices of a request into one list of uniform rows. The request has three lists
 * with differing field names; each is converted to `PluginRow`, and the results are joined in a
 * fixed order. Of several rows for the same file, the first one stays. Geyser and Floodgate are
 * exchanged for their fixed rows before the conversion.
 */
import type { CurseForgeMod, ModrinthMod, PluginRow, PrepareRequest } from '#shared/types/prepare-request';

/** Geyser and Floodgate come from their own service, whichever catalogue they were chosen in. */
export const FIXED_GEYSER_PLUGIN_ROWS: readonly PluginRow[] = [
  {
    pluginSource: 'custom',
    projectId: 'geyser-spigot',
    slug: 'geyser',
    name: 'Geyser',
    versionId: '',
    fileName: 'Geyser-Spigot.jar',
  },
  {
    pluginSource: 'custom',
    projectId: 'floodgate-spigot',
    slug: 'floodgate',
    name: 'Floodgate',
    versionId: '',
    fileName: 'Floodgate-Spigot.jar',
  },
];

/** Whether a plugin is Geyser or Floodgate. */
export const isGeyserPlugin = ({ slug = '', projectId = '', fileName = '' }: PluginRow): boolean =>
  /^(geyser|floodgate)$/i.test(slug) || /geyser|floodgate/i.test(`${projectId} ${fileName}`);

/**
 * Choosing one of the two brings both: Geyser and another plugin become that plugin, Geyser and
 * Floodgate. Without either, the same array is returned and not a copy.
 */
export const normalizeGeyserPluginSelection = (plugins: readonly PluginRow[]): readonly PluginRow[] =>
  plugins.some(isGeyserPlugin)
    ? [...plugins.filter((plugin) => !isGeyserPlugin(plugin)), ...FIXED_GEYSER_PLUGIN_ROWS]
    : plugins;

const text = (value: string | number | null | undefined): string => String(value ?? '');

/**
 * `??` replaces only null and undefined, so an empty slug stays empty here, whereas `modrinthRow`
 * falls back to the id for a blank one.
 */
const selectedRow = (plugin: PluginRow): PluginRow => ({
  pluginSource: plugin.pluginSource ?? 'modrinth',
  projectId: text(plugin.projectId),
  slug: text(plugin.slug ?? plugin.projectId),
  name: text(plugin.name),
  versionId: text(plugin.versionId),
  fileName: text(plugin.fileName),
  fileUrl: plugin.fileUrl,
  iconUrl: plugin.iconUrl,
  gameVersion: plugin.gameVersion,
  enabled: plugin.enabled,
});

const modrinthRow = (mod: ModrinthMod, gameVersion: string): PluginRow => ({
  pluginSource: 'modrinth',
  projectId: text(mod.id),
  slug: text(mod.slug).trim() || text(mod.id),
  name: text(mod.name),
  versionId: text(mod.versionId),
  fileName: text(mod.fileName),
  fileUrl: text(mod.fileUrl).trim() || undefined,
  iconUrl: mod.icon_url,
  gameVersion: mod.mcVersion || gameVersion,
});

/**
 * The file's id is kept twice, as text in `versionId` and as a number in `fileID`. `'123'` gives
 * 123, while 0, a missing id or other text gives undefined, because NaN is not greater than 0
 * either.
 */
const curseForgeRow = (mod: CurseForgeMod, gameVersion: string): PluginRow => ({
  pluginSource: 'curseforge',
  projectId: text(mod.projectId),
  slug: text(mod.slug ?? mod.projectId),
  name: text(mod.modName),
  versionId: text(mod.fileID),
  fileName: text(mod.fileName),
  fileUrl: text(mod.downloadUrl).trim() || undefined,
  iconUrl: mod.icon_url,
  gameVersion: mod.mcVersion || gameVersion,
  fileID: Number(mod.fileID) > 0 ? Number(mod.fileID) : undefined,
});

/** The plugins of a new Paper server, from all places where they can be chosen, each file once. */
export function buildPreparePluginRows(gameVersion: string, request: PrepareRequest): PluginRow[] {
  // The order matters, because a row from an earlier list wins over a later duplicate.
  const rows = [
    ...normalizeGeyserPluginSelection(request.selectedPlugins ?? []).map(selectedRow),
    ...(request.additionalMods ?? []).map((mod) => modrinthRow(mod, gameVersion)),
    ...(request.curseForgeAdditionalMods ?? []).map((mod) => curseForgeRow(mod, gameVersion)),
  ];
  const files = new Map<string, PluginRow>();
  for (const row of rows) {
    // `A.jar` and `a.jar` of one project count as the same file, but equal file names from two
    // projects or sources do not. JSON keeps the parts apart, whatever characters they contain.
    const key = JSON.stringify([row.pluginSource, row.projectId, row.fileName?.toLowerCase()]);
    // Rows without a file name are dropped.
    if (row.fileName && !files.has(key)) files.set(key, row);
  }
  return [...files.values()];
}
