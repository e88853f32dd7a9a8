import type { ContentKey } from '../types/contract/content/installed';
import type { RequiredModRow, SelectedPlugin, StoredServer } from '../types/server-record';
import { isFabricApiMod } from './fabric-api';
import { serverKindOf } from './server-kinds';

/*
 * A server's record has two lists: mods with what players need, and plugins. Their rows say the same in different words.
 */

export type ContentRow = RequiredModRow | SelectedPlugin;
type AnyRow = Partial<RequiredModRow> & Partial<SelectedPlugin>;

/** A mod, plugin or pack of a server, from whichever list. */
export interface InstalledContent extends ContentKey {
  readonly name: string;
  readonly slug?: string;
  readonly fileName: string;
  readonly versionId?: string;
  /** As its author numbers it, where that is known. */
  readonly modVersion?: string;
  /** Of a modpack. */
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

/** Whether a row of the mod list is for the server itself. */
export const serverModListEntry = ({ modScope }: Partial<RequiredModRow>): boolean =>
  text(modScope).toLowerCase() !== 'client';

export const isForPlayers = ({ modScope }: Partial<RequiredModRow>): boolean =>
  text(modScope).toLowerCase() !== 'server';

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

/** Everything that a server has and that its players need. */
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

/** Hardly a mod of a Fabric server runs without it. */
export const cannotBeDisabled = ({ serverType }: StoredServer, row: object): boolean =>
  serverType === 'fabric' && isFabricApiMod(row);
