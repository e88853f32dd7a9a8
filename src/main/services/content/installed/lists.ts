import { isGeyserOrFloodgate } from '#shared/rules/geyser-compatibility';
import {
  type ContentRow,
  isForPlayers,
  isModpackRow,
  isSameContent,
  keyOf,
  serverModListEntry,
} from '#shared/rules/installed-content';
import { isApiOfOtherGame, LOADER_APIS } from '#shared/rules/loader-apis';
import { FIXED_GEYSER_PLUGIN_ROWS, isGeyserPlugin } from '#shared/rules/paper-plugins';
import type { ContentToAdd } from '#shared/types/content';
import type { InstalledJar } from '#shared/types/content-record';
import type { ContentKey } from '#shared/types/contract/content/installed';
import type { RequiredModRow, SelectedPlugin, ServerChange, StoredServer } from '#shared/types/server-record';
import type { ContentKind, PresentJars } from './folders';

/*
 * What becomes of a server's lists when something is added, switched, found or removed. Each of these is laid over the
 * record as it stands at that moment.
 */

const FIELDS = { mods: 'required_mods', plugins: 'selectedPlugins' } as const;

export const rowsOf = (server: StoredServer, kind: ContentKind): readonly ContentRow[] =>
  server[FIELDS[kind]] ?? [];

const withRows = (kind: ContentKind, rows: readonly ContentRow[]): ServerChange => ({ [FIELDS[kind]]: rows });

const CONTENT_MOD = 'vezorivarive-content-mod.jar';

/** The name of a row's file, without the folders before it. */
export const fileOf = ({ fileName }: ContentRow): string =>
  String(fileName ?? '')
    .split(/[/\\]/)
    .at(-1) ?? '';

const isCustom = (row: ContentRow): boolean => keyOf(row).source === 'custom';

/** A jar that the user has put there. */
function customRow(fileName: string, enabled: boolean, kind: ContentKind, server: StoredServer): ContentRow {
  const name = fileName.replace(/\.jar$/i, '');
  const version = server.version || undefined;
  if (kind === 'mods') {
    const { serverType: loader } = server;
    const mod = { type: 'mod', source: 'custom', id: name, name, fileName, modScope: 'server' } as const;
    return { ...mod, enabled, loader, ...(version && { mcVersion: version }) };
  }
  const slug = name.toLowerCase().replace(/[^a-z0-9_-]/g, '-');
  const plugin = {
    pluginSource: 'custom',
    projectId: name,
    slug,
    name,
    versionId: '1.0.0',
    fileName,
  } as const;
  return { ...plugin, enabled, ...(version && { gameVersion: version }) };
}

/** A row names the file that lies there of it. */
function ofBuild(row: ContentRow, { path, versionId, gameVersion, sha512 }: InstalledJar): ContentRow {
  const fileName = path.split('/').at(-1);
  if ('pluginSource' in row) {
    return { ...row, fileName, versionId, gameVersion, sha512, fileUrl: undefined } as SelectedPlugin;
  }
  const { source } = keyOf(row);
  const version = { versionId, modVersion: versionId, ...(source === 'curseforge' && { fileID: versionId }) };
  return { ...row, ...version, fileName, mcVersion: gameVersion } as RequiredModRow;
}

/**
 * The library of a loader comes to a server by itself. Players need it as much as the server does, so the list names the
 * build that lies there as one of the catalogue, and follows it when the game gets another version. Undefined when it
 * does already.
 */
export function withLoaderApi(
  server: StoredServer,
  { active, disabled }: PresentJars,
  installed: readonly InstalledJar[],
): readonly RequiredModRow[] | undefined {
  const { version, required_mods = [] } = server;
  const files = [...active, ...disabled].map((name) => `mods/${name}`);
  const jar = installed.find(({ path, source, projectId }) => {
    return (
      source === 'modrinth' && files.includes(path) && LOADER_APIS.some((api) => api.projectId === projectId)
    );
  });
  const api = LOADER_APIS.find(({ projectId }) => projectId === jar?.projectId);
  if (!jar || !api) return undefined;
  const { projectId: id, name, loader } = api;
  const fileName = jar.path.slice('mods/'.length);
  const isOfIt = (row: ContentRow) =>
    isCustom(row) ? fileOf(row) === fileName : isSameContent(keyOf(row), { source: 'modrinth', id });
  const known = required_mods.find(isOfIt);
  const isListed = known && !isCustom(known);
  if (isListed && (!isApiOfOtherGame(known, version) || jar.gameVersion !== version)) return undefined;
  const row = { type: 'mod', source: 'modrinth', id, projectId: id, name, loader, fileName } as const;
  const { modScope, enabled } = known ?? {};
  const present = { ...ofBuild(row, jar), enabled, modScope: isListed ? modScope : undefined };
  return putRow(required_mods, present as RequiredModRow, isOfIt) as readonly RequiredModRow[];
}

/**
 * Brings a list in line with the jars that are there; undefined when it is. What was chosen from a catalogue stays on it
 * without its file, too: the next start fetches that. Until then an older build of it, which the service has installed,
 * stands in for it and is no entry of its own. Nobody fetches what is switched off: there the row follows the file.
 */
export function reconciled(
  server: StoredServer,
  kind: ContentKind,
  { active, disabled }: PresentJars,
  installed: readonly InstalledJar[] = [],
): ServerChange | undefined {
  const listed = rowsOf(server, kind);
  const jars = { active, disabled };
  const known = (kind === 'mods' && withLoaderApi(server, jars, installed)) || listed;
  const present = new Set([...active, ...disabled]);
  const named = new Set(known.filter((row) => !isCustom(row)).map(fileOf));
  const rows = known.map((row) => {
    if (isCustom(row) || present.has(fileOf(row))) return row;
    const isOff = row.enabled === false;
    const build = installed.find(({ path, source, projectId }) => {
      const [folder, name = ''] = path.split('/');
      const isFree = (isOff ? disabled : active).includes(name) && !named.has(name);
      return folder === kind && isFree && isSameContent(keyOf(row), { source, id: projectId ?? '' });
    });
    if (!build) return row;
    named.add(build.path.split('/').at(-1) ?? '');
    return isOff ? ofBuild(row, build) : row;
  });
  const kept = rows.filter((row) => {
    const file = fileOf(row);
    if (!isCustom(row) || file === '') return true;
    if (!present.has(file) || named.has(file)) return false;
    named.add(file);
    return true;
  });
  const seen = kept.map((row) => {
    const file = fileOf(row);
    const enabled = active.includes(file);
    // Without the field, a row counts as enabled.
    return !present.has(file) || enabled === (row.enabled ?? true) ? row : { ...row, enabled };
  });
  const found = [...present].filter((file) => !named.has(file) && file.toLowerCase() !== CONTENT_MOD);
  const after = [...seen, ...found.map((file) => customRow(file, active.includes(file), kind, server))];
  const isSame = after.length === listed.length && after.every((row, index) => row === listed[index]);
  return isSame ? undefined : withRows(kind, after);
}

export const withSwitched = (
  server: StoredServer,
  kind: ContentKind,
  fileName: string,
  enabled: boolean,
): ServerChange =>
  withRows(
    kind,
    rowsOf(server, kind).map((row) => (fileOf(row) === fileName ? { ...row, enabled } : row)),
  );

const unlessEmpty = <Value>(list: readonly Value[]) => (list.length > 0 ? list : undefined);

function modRow(mod: ContentToAdd, modScope?: 'client'): RequiredModRow {
  const { source, projectId, versionId, name, slug, fileName } = mod;
  return {
    type: 'mod',
    source,
    id: projectId,
    projectId,
    name,
    slug: slug || undefined,
    versionId,
    modVersion: mod.versionName || versionId,
    ...(source === 'curseforge' && { fileID: versionId }),
    mcVersion: mod.gameVersion,
    supportedMcVersions: unlessEmpty(mod.gameVersions),
    loader: mod.loader || undefined,
    fileName,
    icon_url: mod.iconUrl,
    description: mod.description,
    // Players do not need what lets others in.
    modScope: modScope ?? (isGeyserOrFloodgate(mod) ? 'server' : undefined),
  };
}

const pluginRow = (plugin: ContentToAdd): SelectedPlugin => ({
  pluginSource: plugin.source,
  projectId: plugin.projectId,
  slug: plugin.slug || plugin.name,
  name: plugin.name,
  versionId: plugin.versionId,
  fileName: plugin.fileName,
  // Addresses of CurseForge do not last.
  fileUrl: plugin.source === 'modrinth' ? plugin.url : undefined,
  sha512: plugin.sha512,
  iconUrl: plugin.iconUrl,
  gameVersion: plugin.gameVersion,
  supportedMcVersions: unlessEmpty(plugin.gameVersions),
});

const keyOfAdded = ({ source, projectId }: ContentToAdd): ContentKey => ({ source, id: projectId });

const NONE: ReadonlySet<string> = new Set();

/** The jars that were there, switched on or off, and are no longer. */
export function goneSince(before: PresentJars, after: PresentJars): ReadonlySet<string> {
  const left = new Set([...after.active, ...after.disabled]);
  return new Set([...before.active, ...before.disabled].filter((name) => !left.has(name)));
}

/**
 * What a file takes the place of: another one of its project, the same mod from the other catalogue, what was found
 * under its name, or a jar that has gone for it. No loader takes a mod twice.
 */
export function isReplaced(row: ContentRow, added: ContentToAdd, gone = NONE): boolean {
  if (isModpackRow(row as RequiredModRow)) return false;
  if (gone.has(fileOf(row))) return true;
  if (isCustom(row)) return fileOf(row).toLowerCase() === added.fileName.toLowerCase();
  const key = keyOf(row);
  const isSameSlug = row.slug !== undefined && row.slug.toLowerCase() === added.slug.toLowerCase();
  return (
    isSameContent(key, keyOfAdded(added)) || (key.source !== added.source && added.slug !== '' && isSameSlug)
  );
}

/** Lays a row over the first one that it replaces, so that nothing jumps. */
function putRow(
  rows: readonly ContentRow[],
  row: ContentRow,
  replaces: (other: ContentRow) => boolean,
): readonly ContentRow[] {
  const place = rows.findIndex(replaces);
  if (place < 0) return [...rows, row];
  return rows.flatMap((other, index) => (index === place ? row : replaces(other) ? [] : other));
}

/**
 * A file was put into the server's folder. What was disabled stays disabled, and what players were not to need they still
 * do not.
 */
export function withInstalled(
  server: StoredServer,
  kind: ContentKind,
  added: ContentToAdd,
  gone = NONE,
): ServerChange {
  const rows = rowsOf(server, kind);
  const replaces = (row: ContentRow) => isReplaced(row, added, gone);
  const before = rows.find(replaces);
  const row = kind === 'mods' ? modRow(added) : pluginRow(added);
  const isOnlyHere =
    kind === 'mods' && before && !isCustom(before) && !isForPlayers(before as RequiredModRow);
  return withRows(
    kind,
    putRow(rows, { ...row, enabled: before?.enabled, ...(isOnlyHere && { modScope: 'server' }) }, replaces),
  );
}

/** Puts rows back to where they were, in the place of what is there of the same content. */
function withEarlier(
  server: StoredServer,
  kind: ContentKind,
  earlier: readonly ContentRow[],
  isOfIt: (row: ContentRow) => boolean,
): ServerChange {
  const others = rowsOf(server, kind).filter((row) => !isOfIt(row));
  return withRows(kind, others.toSpliced(earlier.findIndex(isOfIt), 0, ...earlier.filter(isOfIt)));
}

/** A file that was to take the place of another has not come, unless somebody has chosen yet another since. */
export function withoutUpdate(
  server: StoredServer,
  kind: ContentKind,
  added: ContentToAdd,
  earlier: readonly ContentRow[],
): ServerChange {
  const isOfIt = (row: ContentRow) => isReplaced(row, added);
  const isAwaited = rowsOf(server, kind).some((row) => isOfIt(row) && fileOf(row) === added.fileName);
  return isAwaited ? withEarlier(server, kind, earlier, isOfIt) : {};
}

/** Players need a mod from now on. One that the server runs is the same for both, if players can have it. */
export function withClientMod(
  rows: readonly RequiredModRow[],
  added: ContentToAdd,
): readonly RequiredModRow[] {
  const isSame = (row: ContentRow) => isReplaced(row, added);
  const known = rows.find(isSame);
  if (!known || !serverModListEntry(known)) {
    return putRow(rows, modRow(added, 'client'), isSame) as readonly RequiredModRow[];
  }
  const forBoth = isCustom(known) ? { ...modRow(added), enabled: known.enabled } : known;
  return rows.map((row) => (row === known ? { ...forBoth, modScope: undefined } : row));
}

/** A pack is not removed with its row: its mods are many. */
export const isRemoved = (row: ContentRow, key: ContentKey): boolean =>
  isSameContent(keyOf(row), key) && !isModpackRow(row as RequiredModRow);

export const withoutRow = (server: StoredServer, kind: ContentKind, key: ContentKey): ServerChange =>
  withRows(
    kind,
    rowsOf(server, kind).filter((row) => !isRemoved(row, key)),
  );

/** What was to be removed has stayed. */
export const withRemovedRow = (
  server: StoredServer,
  kind: ContentKind,
  key: ContentKey,
  earlier: readonly ContentRow[],
): ServerChange => withEarlier(server, kind, earlier, (row) => isRemoved(row, key));

/** Players no longer need a mod. It stays on the server when that runs it. */
export const withoutClientMod = (
  { required_mods = [] }: StoredServer,
  key: ContentKey,
  runsMods: boolean,
): ServerChange => ({
  required_mods: required_mods.flatMap((row) => {
    if (!isSameContent(keyOf(row), key) || !isForPlayers(row)) return row;
    return runsMods && serverModListEntry(row) ? { ...row, modScope: 'server' as const } : [];
  }),
});

/**
 * Geyser and Floodgate are kept up to date by themselves, and are known by rows of their own. Where the user had brought
 * one of them under another name, that stays.
 */
export function withGeyser(
  { selectedPlugins = [] }: StoredServer,
  { active, disabled }: PresentJars,
): ServerChange {
  const isThere = (plugin: SelectedPlugin) => [...active, ...disabled].includes(fileOf(plugin));
  const isFixed = (plugin: SelectedPlugin) =>
    FIXED_GEYSER_PLUGIN_ROWS.some((row) => fileOf(row) === fileOf(plugin));
  return {
    selectedPlugins: [
      ...selectedPlugins.filter((plugin) => !isGeyserPlugin(plugin) || (isThere(plugin) && !isFixed(plugin))),
      ...FIXED_GEYSER_PLUGIN_ROWS.filter(isThere),
    ],
  };
}
