/*
 * Turns list entries, as callers hold them, into installations and removals. An installation first
 * converts each entry to the form that installMods takes. A removal looks up the entry by its jar
 * name and deletes the bare file if no entry has that name, while a modpack is removed by the
 * control service. Direct deletions hold the jar lock and first check that the folder is free.
 */
import { type ContentRow, keyOf } from '#shared/rules/installed-content';
import { isGeyserPlugin } from '#shared/rules/paper-plugins';
import type { Failure } from '#shared/texts/failures';
import type { ContentToAdd } from '#shared/types/content';
import type { ListedContent, ListedFile } from '#shared/types/contract/content/installed';
import type { Deletion } from '#shared/types/control/content';
import type { SelectedPlugin } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import { jarName } from './folders';
import { installMods, removeMod } from './install';
import { deleteJar, syncServerModFilesInternal } from './jars';
import { fileOf, rowsOf } from './lists';
import { checkFolderIsFree, findContentServer, withJarLock } from './server';

/*
 * Installs and removes mods and plugins for callers that use the entries of a server's lists.
 */

const text = (value: unknown): string => String(value ?? '').trim();

/** Converts a list entry. Throws if the entry has no source for the file. */
function contentOfRow(row: ListedContent): ContentToAdd {
  const { id, source: origin } = keyOf(row as ContentRow);
  // Any source other than CurseForge counts as Modrinth, including that of a custom entry, which
  // then needs a URL.
  const source = origin === 'curseforge' ? origin : 'modrinth';
  const [name, url] = [text(row.name) || text(row.fileName), text(row.fileUrl) || undefined];
  const versionId = text(row.fileID) || text(row.versionId) || text(row.modVersion);
  const isGeyser = isGeyserPlugin({ slug: row.slug, projectId: id, fileName: row.fileName });
  // A CurseForge file can be found by its number alone, and Geyser plugins need no URL either. A
  // missing id becomes Number(''), which is 0, and a text such as "abc" gives NaN, so both fail
  // the test.
  if (!url && !isGeyser && !(source === 'curseforge' && Number(versionId) > 0)) {
    const noun = row.pluginSource ? 'Plugin' : 'Mod';
    const orNumber = source === 'curseforge' ? ' and no CurseForge file id' : '';
    throw new Error(`${noun} ${name} has no download URL${orNumber}`);
  }
  return {
    source,
    projectId: id || name,
    versionId,
    versionName: text(row.modVersion) || undefined,
    name,
    slug: text(row.slug),
    fileName: text(row.fileName),
    url,
    sha512: row.sha512,
    gameVersion: text(row.mcVersion) || text(row.gameVersion),
    gameVersions: row.supportedMcVersions ?? [],
    loader: text(row.loader),
    iconUrl: row.icon_url ?? row.iconUrl,
    description: row.description,
  };
}

/** Installs chosen entries, which replace existing jars. */
export async function installListed(
  serverId: string,
  rows: readonly ListedContent[],
): Promise<readonly Failure[]> {
  if (!Array.isArray(rows) || rows.length === 0) throw new Error('mods array required');
  const warnings: Failure[] = [];
  // All entries are converted before the first installation, so one without a source stops the
  // call before anything changes. If an installation throws, the earlier ones stay.
  for (const mod of rows.map(contentOfRow)) warnings.push(...(await installMods(serverId, [mod], 'server')));
  return warnings;
}

/** Removes a jar and its list entry. */
export async function removeFile(serverId: string, { fileName, type }: ListedFile): Promise<Deletion> {
  // Must come before the check for an empty name, because a modpack can be removed without one.
  if (type === 'modpack') return removePackMods(serverId, text(fileName));
  if (text(fileName) === '') return { deletedFiles: [], warnings: [] };
  const name = jarName(text(fileName));
  const { record, kind } = await findContentServer(serverId);
  const row = kind && rowsOf(record, kind).find((candidate) => fileOf(candidate) === name);
  if (row) return { deletedFiles: await removeMod(serverId, keyOf(row), 'server'), warnings: [] };
  // No entry names this jar, so only the file has to go. If it is already gone, deleteJar returns
  // without an error and the name is still reported.
  await withJarLock(serverId, async (server) => {
    await checkFolderIsFree(server.record);
    return deleteJar(server, name);
  });
  return { deletedFiles: [name], warnings: [] };
}

async function removePackMods(serverId: string, name: string): Promise<Deletion> {
  const deletion = await withJarLock(serverId, async ({ record }) => {
    await checkFolderIsFree(record);
    const body = { fileName: name || 'modpack', type: 'modpack' };
    return askService(await getOrSpawnMcConnectionForServerId(serverId), 'DELETE /mods', { body });
  });
  // The sync takes the jar lock itself, so it runs after the lock above is released. It drops the
  // entries of custom jars that no longer exist.
  await syncServerModFilesInternal(serverId);
  return deletion;
}

async function checkRunsPlugins(serverId: string): Promise<void> {
  const { record, kind } = await findContentServer(serverId);
  if (kind !== 'plugins') throw new Error(`${record.name} runs no plugins`);
}

export async function installPlugin(serverId: string, plugin: SelectedPlugin): Promise<void> {
  await checkRunsPlugins(serverId);
  await installListed(serverId, [plugin]);
}

export async function removeServerPlugin(serverId: string, projectId: string | number): Promise<void> {
  await checkRunsPlugins(serverId);
  const { selectedPlugins = [] } = (await findContentServer(serverId)).record;
  // Goes through the list as it was before the first removal, so later changes to the record do
  // not disturb the loop.
  for (const plugin of selectedPlugins) {
    // Ids are compared as text, so 123 matches "123". The source is not compared, so entries with
    // this id from either catalogue are removed.
    if (text(plugin.projectId) === text(projectId)) await removeMod(serverId, keyOf(plugin), 'server');
  }
}
