import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { checkJar } from '#node/jar-identity';
import { isJar } from '#shared/rules/file-names';
import { cannotBeDisabled } from '#shared/rules/installed-content';
import type { ServerChange } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import { isServerFolderLocked, readServerList, updateServerInList } from '../../servers/list';
import { addJar, hasJar, jarName, moveJar, readContentRecord, readJars, settledJars } from './folders';
import { fileOf, reconciled, rowsOf, withLoaderApi, withSwitched } from './lists';
import { checkNoSameJar, withFreeName } from './same-jars';
import { type ChangingServer, checkFolderIsFree, findContentServer, withJarLock } from './server';

/** Completes interrupted deletions, because the remaining jars would count as files of the user. */
export async function finishRemoval(server: ChangingServer): Promise<void> {
  const { record, serverPath, kind } = server;
  if (!record.removedJars) return;
  await readJars(serverPath, kind); // throws while the folder is missing, which keeps the pending deletions
  const listed = rowsOf(record, kind).map(fileOf);
  for (const name of record.removedJars) {
    if (listed.includes(name)) continue;
    await deleteJar(server, name).catch((error) =>
      console.warn(`[Mods] ${name} was not deleted from ${record.name}:`, error),
    );
  }
  await updateServerInList(record.id, { removedJars: undefined });
}

/** Completes interrupted deletions on all servers. */
export async function finishRemovals(): Promise<void> {
  for (const { id, removedJars } of await readServerList()) {
    if (removedJars) await syncServerModFilesInternal(id);
  }
}

/** Updates the record to the jars in the folder. */
async function syncJars(serverId: string, server: ChangingServer): Promise<void> {
  await finishRemoval(server);
  const { record, serverPath, kind } = server;
  const content = await readContentRecord(serverPath);
  const { jars: installed } = content;
  const jars = settledJars(await readJars(serverPath, kind), kind, content);
  if (!reconciled(record, kind, jars, installed)) return;
  await updateServerInList(serverId, (server) => reconciled(server, kind, jars, installed) ?? {});
}

/** Updates the record before the list is shown, unless the folder is locked. */
export async function syncServerModFilesInternal(serverId: string): Promise<void> {
  const { kind } = await findContentServer(serverId);
  if (kind && !isServerFolderLocked(serverId))
    await withJarLock(serverId, (server) => syncJars(serverId, server));
}

/** Lists the API library that was installed with the mod loader, because players need it too. */
export async function listLoaderApi(serverId: string): Promise<void> {
  const { kind } = await findContentServer(serverId);
  if (kind !== 'mods') return;
  await withJarLock(serverId, async ({ record, serverPath }) => {
    const jars = await readJars(serverPath, kind);
    const { jars: installed } = await readContentRecord(serverPath);
    if (!withLoaderApi(record, jars, installed)) return;
    await updateServerInList(serverId, (now) => {
      const required_mods = withLoaderApi(now, jars, installed);
      return required_mods ? { required_mods } : {};
    });
  });
}

/** The names of the jars from the server's modpack. */
export async function packJarsOf(serverId: string): Promise<readonly string[]> {
  const { serverPath, kind } = await findContentServer(serverId);
  const { jars } = await readContentRecord(serverPath);
  return jars.flatMap(({ path, source }) => {
    const [folder, name = ''] = path.split('/');
    return source === 'pack' && folder === kind ? [name] : [];
  });
}

export const toggleServerMod = (serverId: string, fileName: string, enable: boolean): Promise<void> =>
  withJarLock(serverId, async (server) => {
    const { record, serverPath, kind } = server;
    const name = jarName(fileName);
    const row = rowsOf(record, kind).find((candidate) => fileOf(candidate) === name);
    if (!enable && cannotBeDisabled(record, { ...row, fileName: name })) {
      throw new FailureError('fabricApiNeeded');
    }
    await checkFolderIsFree(record);
    if (enable) {
      const path = join(serverPath, `${kind}-disabled`, name);
      await checkNoSameJar(serverPath, kind, [{ path, name }]);
    }
    await moveJar(serverPath, kind, name, enable).catch(async (error) => {
      await syncJars(serverId, server); // the jar may still be in the list
      throw error;
    });
    await updateServerInList(serverId, (current) => withSwitched(current, kind, name, enable));
  });

/**
 * Enables and disables jars as in a list from another member. Call this before the record changes: otherwise the next
 * scan of the folder would undo the member's choice for everyone.
 */
export const followSwitches = (serverId: string, list: ServerChange): Promise<void> =>
  withJarLock(serverId, async ({ record, serverPath, kind }) => {
    const { active, disabled } = await readJars(serverPath, kind);
    for (const row of rowsOf({ ...record, ...list }, kind)) {
      const name = fileOf(row);
      const isActive = active.includes(name);
      const isThere = isActive || disabled.includes(name);
      if (typeof row.enabled !== 'boolean' || row.enabled === isActive || !isThere) continue;
      await moveJar(serverPath, kind, name, row.enabled);
    }
  });

export const importServerModFiles = (serverId: string, paths: readonly string[] = []): Promise<void> =>
  withJarLock(serverId, async (server) => {
    if (paths.length === 0) throw new Error('No files provided');
    const other = paths.find((path) => !isJar(path));
    if (other !== undefined) jarName(other);
    for (const path of paths) await checkJar(path);
    await checkFolderIsFree(server.record);
    const own = paths.map((path) => ({ path, name: jarName(path) }));
    await checkNoSameJar(server.serverPath, server.kind, own);
    try {
      for (const jar of own) {
        const { path, name } = await withFreeName(server, jar);
        await addJar(path, server.serverPath, server.kind, name);
      }
    } finally {
      await syncJars(serverId, server); // includes jars that were copied before a failure
    }
  });

/** Deletes an enabled or disabled jar. Throws if that fails, for example because a running server uses it. */
export async function deleteJar({ record, serverPath, kind }: ChangingServer, name: string): Promise<void> {
  if (!(await hasJar(serverPath, kind, name))) return;
  const service = await getOrSpawnMcConnectionForServerId(record.id);
  const body = { fileName: name };
  const asked =
    kind === 'mods'
      ? askService(service, 'DELETE /mods', { body })
      : askService(service, 'DELETE /plugins', { body });
  const cause = await asked.then(
    () => undefined,
    (error: unknown) => error,
  );
  if (await hasJar(serverPath, kind, name)) {
    throw new FailureError('jarNotDeleted', { file: name, server: record.name }, { cause });
  }
}
