import type { ContentKey } from '../types/contract/content/installed';
import type { RequiredModRow, SelectedPlugin, StoredServer } from '../types/server-record';
import { isFabricApiMod } from './fabric-api';
import { serverKindOf } from './server-kinds';

/*
 * Combines the two lists of a server's record, mods (including those for players) and plugins, whose rows use
 * different field names.
 */

export type ContentRow = RequiredModRow | SelectedPlugin;
type AnyRow = Partial<RequiredModRow> & Partial<SelectedPlugin>;

/** A mod, plugin or pack of a server, from either list. */
export interface InstalledContent extends ContentKey {
  readonly name: string;
  readonly slug?: string;
  readonly fileName: string;
  readonly versionId?: string;
  /** The author's version number, if known. */
  readonly modVersion?: string;
  /** The version of a modpack. */
  readonly versionNumber?: string;
  readonly iconUrl?: string;
  readonly description?: string;
  readonly gameVersion?: string;
  readonly supportedVersions?: readonly string[];
  readonly loader?: string;
  readonly isModpack: boolean;
  readonly isOnServer: boolean;
  readonly isForPlayers: boolean;
  readonly isEnabled: boolean;
}

const text = (value: unknown): string => String(value ?? '').trim();

export function keyOf(row: ContentRow): ContentKey {
  const { source, pluginSource, id, projectId, name } = row as AnyRow;
  return {
    source: text(pluginSource ?? source).toLowerCase() || 'custom',
    id: text(id) || text(projectId) || text(name),
  };
}

export const isSameContent = (one: ContentKey, other: ContentKey): boolean =>
  one.source === other.source && one.id.toLowerCase() === other.id.toLowerCase();

export const isModpackRow = ({ type }: Partial<RequiredModRow>): boolean =>
  text(type).toLowerCase() === 'modpack';

/** Whether a row of the mod list applies to the server itself. */
export const serverModListEntry = ({ modScope }: Partial<RequiredModRow>): boolean =>
  text(modScope).toLowerCase() !== 'client';

export const isForPlayers = ({ modScope }: Partial<RequiredModRow>): boolean =>
  text(modScope).toLowerCase() !== 'server';

/** The modpack from which a server is prepared. CurseForge has other files for players, with rows of their own. */
export function serverPackOf(rows: readonly RequiredModRow[] = []): RequiredModRow | undefined {
  const packs = rows.filter(isModpackRow);
  return packs.find((row) => !isForPlayers(row)) ?? packs.find(serverModListEntry) ?? packs[0];
}

/** The id of a modpack's version. Old rows have it in other fields. */
export const packVersionOf = ({ versionId, fileID, modVersion }: RequiredModRow): string | undefined =>
  [versionId, fileID, modVersion].map(text).find(Boolean);

const shown = (
  row: ContentRow,
  sides: Pick<InstalledContent, 'isOnServer' | 'isForPlayers'>,
): InstalledContent => {
  const any = row as AnyRow;
  const key = keyOf(row);
  return {
    ...key,
    ...sides,
    name: text(any.name) || key.id,
    slug: any.slug,
    fileName: text(any.fileName),
    versionId: any.versionId || any.fileID,
    modVersion: any.modVersion,
    versionNumber: any.versionNumber,
    iconUrl: any.icon_url || any.iconUrl,
    description: any.description,
    gameVersion: any.mcVersion || any.gameVersion,
    supportedVersions: any.supportedMcVersions,
    loader: any.loader,
    isModpack: isModpackRow(any),
    isEnabled: any.enabled !== false,
  };
};

/** All content of a server and of its players. */
export function contentOf({
  serverType,
  required_mods = [],
  selectedPlugins = [],
}: StoredServer): readonly InstalledContent[] {
  const kind = serverKindOf(serverType)?.content;
  const mods = required_mods.map((row) =>
    shown(row, { isOnServer: kind === 'mods' && serverModListEntry(row), isForPlayers: isForPlayers(row) }),
  );
  if (kind !== 'plugins') return mods;
  return [...selectedPlugins.map((row) => shown(row, { isOnServer: true, isForPlayers: false })), ...mods];
}

/** Almost every mod of a Fabric server requires it. */
export const cannotBeDisabled = ({ serverType }: StoredServer, row: object): boolean =>
  serverType === 'fabric' && isFabricApiMod(row);
