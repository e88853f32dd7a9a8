import { isDeepStrictEqual } from 'node:util';
import { belongsToGeyser } from '#shared/rules/geyser-compatibility';
import {
  type ContentRow,
  isForPlayers,
  isModpackRow,
  isSameContent,
  keyOf,
  serverModListEntry,
} from '#shared/rules/installed-content';
import { isApiOfOtherGame, isLoaderApi, LOADER_APIS } from '#shared/rules/loader-apis';
import { FIXED_GEYSER_PLUGIN_ROWS, isGeyserPlugin } from '#shared/rules/paper-plugins';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ContentToAdd } from '#shared/types/content';
import type { InstalledJar } from '#shared/types/content-record';
import type { ContentKey } from '#shared/types/contract/content/installed';
import type {
  ContentSwitch,
  RequiredModRow,
  SelectedPlugin,
  ServerChange,
  StoredServer,
} from '#shared/types/server-record';
import type { ContentKind, PresentJars } from './folders';

/*
 * Pure functions that change the mod and plugin lists of a server. Each applies to the current record.
 */

const FIELDS = { mods: 'required_mods', plugins: 'selectedPlugins' } as const;

export const rowsOf = (server: StoredServer, kind: ContentKind): readonly ContentRow[] =>
  server[FIELDS[kind]] ?? [];

const withRows = (kind: ContentKind, rows: readonly ContentRow[]): ServerChange => ({ [FIELDS[kind]]: rows });

/** The product's own mod, which the application installs and updates by itself. */
const CONTENT_MOD = 'vezorivarive-content-mod.jar';

/** The file name of a row, without its path. */
export const fileOf = ({ fileName }: ContentRow): string =>
  String(fileName ?? '')
    .split(/[/\\]/)
    .at(-1) ?? '';

const isCustom = (row: ContentRow): boolean => keyOf(row).source === 'custom';

const isLoaderApiRow = (row: ContentRow): boolean =>
  !isCustom(row) && isLoaderApi({ projectId: keyOf(row).id, slug: row.slug });

/** The row for a jar that the user has added. */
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

/** Updates a row to the installed file. */
function withInstalledBuild(
  row: ContentRow,
  { path, versionId, gameVersion, sha512 }: InstalledJar,
): ContentRow {
  const fileName = path.split('/').at(-1);
  if ('pluginSource' in row) {
    return { ...row, fileName, versionId, gameVersion, sha512, fileUrl: undefined } as SelectedPlugin;
  }
  const { source } = keyOf(row);
  const version = { versionId, modVersion: versionId, ...(source === 'curseforge' && { fileID: versionId }) };
  return { ...row, ...version, fileName, mcVersion: gameVersion } as RequiredModRow;
}

/**
 * Adds or updates the entry for the API library of the mod loader, which the control service installs automatically and
 * players need too. Undefined if the entry is already correct.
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
  const isSameMod = (row: ContentRow) => (isCustom(row) ? fileOf(row) === fileName : isLoaderApiRow(row));
  const rows = required_mods.filter(isSameMod);
  const apiRow = rows.find(serverModListEntry) ?? rows[0];
  const isListed = apiRow && !isCustom(apiRow);
  const isOutdated = isListed && isApiOfOtherGame(apiRow, version) && jar.gameVersion === version;
  if (isListed && rows.length === 1 && !isOutdated) return undefined;
  const row = { type: 'mod', source: 'modrinth', id, projectId: id, name, loader, fileName } as const;
  const isOnlyForServer = isListed && !rows.some(isForPlayers);
  const present = {
    ...withInstalledBuild(row, jar),
    enabled: apiRow?.enabled,
    modScope: isOnlyForServer ? 'server' : undefined,
  };
  return putRow(required_mods, present as RequiredModRow, isSameMod) as readonly RequiredModRow[];
}

/** Whether the next start deletes an installed jar, because the list no longer names it. */
export function isDeletedByNextStart(server: StoredServer, kind: ContentKind, jar: InstalledJar): boolean {
  const [folder, file = ''] = jar.path.split('/');
  if (folder !== kind || !jar.isListed || isLoaderApi(jar)) return false;
  const key = { source: jar.source, id: jar.projectId ?? '' };
  const rows = rowsOf(server, kind);
  const isNamed = rows
    .filter(serverModListEntry)
    .some((row) => isSameContent(keyOf(row), key) || fileOf(row).toLowerCase() === file.toLowerCase());
  // Without a list, the start deletes nothing. For mods, an empty one counts as none.
  const isListKnown = kind === 'plugins' ? server.selectedPlugins !== undefined : rows.length > 0;
  return !isNamed && isListKnown;
}

/**
 * Updates a list to the existing jars; undefined if nothing changes. Entries from a catalogue stay without their file,
 * because the next start downloads it. Until then, an older installed build belongs to the same entry. Disabled entries
 * are not downloaded, so they are changed to the existing build.
 */
export function reconciled(
  server: StoredServer,
  kind: ContentKind,
  { active, disabled }: PresentJars,
  installed: readonly InstalledJar[] = [],
): ServerChange | undefined {
  const listed = rowsOf(server, kind);
  const jars = { active, disabled };
  const listedRows = (kind === 'mods' && withLoaderApi(server, jars, installed)) || listed;
  const present = new Set([...active, ...disabled]);
  /** The jar is still in the other folder, perhaps because the running game has it open. */
  const isPending = (row: ContentRow) => isOneOf(server.pendingSwitches ?? [], keyOf(row));
  const named = new Set(listedRows.filter((row) => !isCustom(row)).map(fileOf));
  const rows = listedRows.map((row) => {
    if (isCustom(row) || present.has(fileOf(row))) return row;
    const isOff = row.enabled === false;
    const candidates = isPending(row) ? present : new Set(isOff ? disabled : active);
    const build = installed.find(({ path, source, projectId }) => {
      const [folder, name = ''] = path.split('/');
      const isFree = candidates.has(name) && !named.has(name);
      return folder === kind && isFree && isSameContent(keyOf(row), { source, id: projectId ?? '' });
    });
    if (!build) return row;
    named.add(build.path.split('/').at(-1) ?? '');
    return isOff && !isPending(row) ? withInstalledBuild(row, build) : row;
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
    // A missing `enabled` means true.
    return !present.has(file) || isPending(row) || enabled === isOn(row) ? row : { ...row, enabled };
  });
  const unlisted = [...present].filter((file) => !named.has(file) && file.toLowerCase() !== CONTENT_MOD);
  const after = [...seen, ...unlisted.map((file) => customRow(file, active.includes(file), kind, server))];
  const isSame = after.length === listed.length && after.every((row, index) => row === listed[index]);
  return isSame ? undefined : withRows(kind, after);
}

const unlessEmpty = <Value>(list: readonly Value[]) => (list.length > 0 ? list : undefined);

/** Adds jars to those that are still to be deleted. */
export const withPendingRemovals = (
  { removedJars = [] }: StoredServer,
  names: readonly string[],
): ServerChange => ({ removedJars: unlessEmpty([...new Set([...removedJars, ...names])]) });

/** Removes jars that are deleted, or that stay, from those that are still to be deleted. */
export const withoutPendingRemovals = (
  { removedJars = [] }: StoredServer,
  names: readonly string[],
): ServerChange => ({ removedJars: unlessEmpty(removedJars.filter((name) => !names.includes(name))) });

/** The lists with a mod or plugin enabled or disabled by the user, whose choice replaces that of another member. */
export function withSwitched(
  server: StoredServer,
  kind: ContentKind,
  fileName: string,
  enabled: boolean,
): ServerChange {
  const rows = rowsOf(server, kind);
  const switched = rows.filter((row) => fileOf(row) === fileName);
  return {
    ...withRows(
      kind,
      rows.map((row) => (switched.includes(row) ? { ...row, enabled } : row)),
    ),
    pendingSwitches: withoutSwitches(server, switched.map(keyOf)),
  };
}

const isOn = (row: ContentRow | undefined): boolean => row?.enabled !== false;

const isOneOf = (keys: readonly ContentKey[], key: ContentKey): boolean =>
  keys.some((other) => isSameContent(other, key));

const withoutSwitches = ({ pendingSwitches = [] }: StoredServer, done: readonly ContentKey[]) =>
  unlessEmpty(pendingSwitches.filter((one) => !isOneOf(done, one)));

/** A change of the lists by another member, with the mods and plugins that the member has switched on or off. */
export function withSwitchesOf(server: StoredServer, change: ServerChange): ServerChange {
  const after = { ...server, ...change };
  const kind = serverKindOf(after.serverType)?.content;
  if (!kind || !(FIELDS[kind] in change)) return change;
  const before = rowsOf(server, kind);
  const switched = rowsOf(after, kind)
    .filter((row) => isOn(row) !== isOn(before.find((other) => isSameContent(keyOf(other), keyOf(row)))))
    .map((row): ContentSwitch => ({ ...keyOf(row), enabled: isOn(row) }));
  const waiting = withoutSwitches(server, switched) ?? [];
  return { ...change, pendingSwitches: unlessEmpty([...waiting, ...switched]) };
}

/** The pending switches without those that were followed. One that has changed since is still pending. */
export const withFollowed = (
  { pendingSwitches = [] }: StoredServer,
  followed: readonly ContentSwitch[],
): ServerChange => ({
  pendingSwitches: unlessEmpty(
    pendingSwitches.filter((one) => !followed.some((other) => isDeepStrictEqual(one, other))),
  ),
});

/** The names of the jars to move for a switch. The member may have another build of the mod. */
export function jarsToSwitch(
  server: StoredServer,
  kind: ContentKind,
  { enabled, ...key }: ContentSwitch,
  { active, disabled }: PresentJars,
  installed: readonly InstalledJar[],
): readonly string[] {
  const row = rowsOf(server, kind).find((one) => isSameContent(keyOf(one), key));
  if (!row) return [];
  const builds = installed.flatMap(({ path, source, projectId = '' }) => {
    const [folder, name = ''] = path.split('/');
    return folder === kind && isSameContent(key, { source, id: projectId }) ? [name] : [];
  });
  const names = [...new Set([fileOf(row), ...builds])];
  if (!enabled) return names.filter((name) => active.includes(name));
  const isThere = names.some((name) => active.includes(name));
  return isThere ? [] : names.filter((name) => disabled.includes(name)).slice(0, 1);
}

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
    // Only the server needs Geyser, Floodgate and their add-ons.
    modScope: modScope ?? (belongsToGeyser(mod) ? 'server' : undefined),
  };
}

const pluginRow = (plugin: ContentToAdd): SelectedPlugin => ({
  pluginSource: plugin.source,
  projectId: plugin.projectId,
  slug: plugin.slug || plugin.name,
  name: plugin.name,
  versionId: plugin.versionId,
  fileName: plugin.fileName,
  // Addresses of CurseForge expire.
  fileUrl: plugin.source === 'modrinth' ? plugin.url : undefined,
  sha512: plugin.sha512,
  iconUrl: plugin.iconUrl,
  gameVersion: plugin.gameVersion,
  supportedMcVersions: unlessEmpty(plugin.gameVersions),
});

const keyOfAdded = ({ source, projectId }: ContentToAdd): ContentKey => ({ source, id: projectId });

const NONE: ReadonlySet<string> = new Set();

/** The jars that no longer exist, neither enabled nor disabled. */
export function removedJarsSince(before: PresentJars, after: PresentJars): ReadonlySet<string> {
  const left = new Set([...after.active, ...after.disabled]);
  return new Set([...before.active, ...before.disabled].filter((name) => !left.has(name)));
}

/**
 * Whether a new file replaces a row: another version of the project, the same mod from the other catalogue, a file of
 * the same name, or a jar that was deleted for it. Mod loaders do not accept the same mod twice.
 */
export function isReplaced(row: ContentRow, added: ContentToAdd, gone = NONE): boolean {
  if (isModpackRow(row as RequiredModRow)) return false;
  if (gone.has(fileOf(row))) return true;
  if (isCustom(row)) return fileOf(row).toLowerCase() === added.fileName.toLowerCase();
  const key = keyOf(row);
  const isSameSlug = row.slug !== undefined && row.slug.toLowerCase() === added.slug.toLowerCase();
  return (
    isSameContent(key, keyOfAdded(added)) ||
    (key.source !== added.source && added.slug !== '' && isSameSlug) ||
    (isLoaderApiRow(row) && isLoaderApi(added))
  );
}

/** Whether both files are versions of the same mod, possibly from different catalogues. */
export const isSameMod = (one: ContentToAdd, other: ContentToAdd): boolean => isReplaced(modRow(one), other);

/** Puts a row in the position of the first one that it replaces, to keep the order in the window. */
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
 * The lists after the installation of a file. Keeps whether the old version was disabled, and whether players need it.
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
  const isOnlyForServer =
    kind === 'mods' && before && !isCustom(before) && !isForPlayers(before as RequiredModRow);
  return withRows(
    kind,
    putRow(
      rows,
      { ...row, enabled: before?.enabled, ...(isOnlyForServer && { modScope: 'server' }) },
      replaces,
    ),
  );
}

/** Restores earlier rows in their old positions, in place of the current ones for the same mod. */
function withEarlier(
  server: StoredServer,
  kind: ContentKind,
  earlier: readonly ContentRow[],
  isSameMod: (row: ContentRow) => boolean,
): ServerChange {
  const others = rowsOf(server, kind).filter((row) => !isSameMod(row));
  return withRows(kind, others.toSpliced(earlier.findIndex(isSameMod), 0, ...earlier.filter(isSameMod)));
}

/** Undoes a failed update in the lists, unless the user has chosen another version since. */
export function withoutUpdate(
  server: StoredServer,
  kind: ContentKind,
  added: ContentToAdd,
  earlier: readonly ContentRow[],
): ServerChange {
  const isSameMod = (row: ContentRow) => isReplaced(row, added);
  const isStillListed = rowsOf(server, kind).some((row) => isSameMod(row) && fileOf(row) === added.fileName);
  return isStillListed ? withEarlier(server, kind, earlier, isSameMod) : {};
}

/** Marks a mod as needed by players. Uses the server's version of it if players can download that. */
export function withClientMod(
  rows: readonly RequiredModRow[],
  added: ContentToAdd,
): readonly RequiredModRow[] {
  const isSame = (row: ContentRow) => isReplaced(row, added);
  const listedRow = rows.find(isSame);
  if (!listedRow || !serverModListEntry(listedRow)) {
    return putRow(rows, modRow(added, 'client'), isSame) as readonly RequiredModRow[];
  }
  const forBoth = isCustom(listedRow) ? { ...modRow(added), enabled: listedRow.enabled } : listedRow;
  return rows.map((row) => (row === listedRow ? { ...forBoth, modScope: undefined } : row));
}

/** Whether a row is removed for this key. Modpacks stay, because their mods are not removed. */
export const isRemoved = (row: ContentRow, key: ContentKey): boolean =>
  isSameContent(keyOf(row), key) && !isModpackRow(row as RequiredModRow);

export const withoutRow = (server: StoredServer, kind: ContentKind, key: ContentKey): ServerChange =>
  withRows(
    kind,
    rowsOf(server, kind).filter((row) => !isRemoved(row, key)),
  );

/** Restores the row after a failed removal. */
export const withRemovedRow = (
  server: StoredServer,
  kind: ContentKind,
  key: ContentKey,
  earlier: readonly ContentRow[],
): ServerChange => withEarlier(server, kind, earlier, (row) => isRemoved(row, key));

/** Marks a mod as no longer needed by players. Keeps the row if the server uses the mod. */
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
 * Adds the standard rows for Geyser and Floodgate, which are updated automatically. Keeps a file that the user added
 * under another name.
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
