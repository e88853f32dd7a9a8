import { join } from 'node:path';
import { readContentRecord } from '#node/content-record';
import { digestOf } from '#node/download';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { gameRunningIn } from '#node/game-process';
import { checkJar } from '#node/jar-identity';
import { isJar, withJarEnding } from '#shared/rules/file-names';
import { cannotBeDisabled, keyOf } from '#shared/rules/installed-content';
import type { ContentSwitch } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import {
  checkServerFolder,
  isServerFolderLocked,
  readServerList,
  updateServerInList,
} from '../../servers/list';
import {
  addJar,
  hasJar,
  jarName,
  moveJar,
  type PresentJars,
  readJars,
  renameJar,
  settledJars,
} from './folders';
import {
  fileOf,
  isDeletedByNextStart,
  jarsToSwitch,
  reconciled,
  rowsOf,
  withFollowed,
  withLoaderApi,
  withoutPendingRemovals,
  withSwitched,
} from './lists';
import { checkNoSameJar, withFreeName } from './same-jars';
import { type ChangingServer, checkFolderIsFree, findContentServer, withJarLock } from './server';

/**
 * Completes interrupted deletions, because the remaining jars would count as files of the user. A jar that cannot be
 * deleted yet stays pending.
 */
export async function finishRemoval(server: ChangingServer): Promise<void> {
  const { record, kind } = server;
  if (!record.removedJars) return;
  await checkServerFolder(record);
  const listed = rowsOf(record, kind).map(fileOf);
  const done: string[] = [];
  for (const name of record.removedJars) {
    try {
      if (!listed.includes(name)) await deleteJar(server, name);
      done.push(name);
    } catch (error) {
      console.warn(`[Mods] ${name} was not deleted from ${record.name}:`, error);
    }
  }
  await updateServerInList(record.id, (now) => withoutPendingRemovals(now, done));
}

/** Completes interrupted deletions on all servers. */
export async function finishRemovals(): Promise<void> {
  for (const { id, name, removedJars } of await readServerList()) {
    if (!removedJars) continue;
    await syncServerModFilesInternal(id).catch((error) =>
      console.warn(`[Mods] The deletions on ${name} wait for the next start:`, messageOf(error)),
    );
  }
}

/**
 * Moves the jars of mods and plugins that another member has switched on or off. Throws if a jar cannot be moved, for
 * example because the running game has it open. The next call tries again.
 */
async function moveSwitchedJars({ record, serverPath, kind }: ChangingServer): Promise<void> {
  const { pendingSwitches = [], multihostSetupPending } = record;
  if (pendingSwitches.length === 0 || multihostSetupPending) return; // the folder is not filled yet
  const jars = await readJars(serverPath, kind);
  const { jars: installed } = await readContentRecord(serverPath);
  const followed: ContentSwitch[] = [];
  let failure: FailureError | undefined;
  for (const one of pendingSwitches) {
    const names = jarsToSwitch(record, kind, one, jars, installed);
    try {
      for (const name of names) await moveJar(serverPath, kind, name, one.enabled);
      followed.push(one);
    } catch (cause) {
      const values = { file: names.join(', '), folder: serverPath };
      failure = new FailureError('jarNotSwitched', values, { cause });
    }
  }
  await updateServerInList(record.id, (now) => withFollowed(now, followed));
  if (failure) throw failure;
}

/** Follows the choices of other members, and completes deletions. Both are in the record already. */
export async function followSwitches(serverId: string): Promise<void> {
  const { kind, record } = await findContentServer(serverId);
  if (!kind || !(record.pendingSwitches || record.removedJars)) return;
  await checkServerFolder(record);
  await withJarLock(serverId, async (server) => {
    await finishRemoval(server);
    await moveSwitchedJars(server);
  });
}

/** Gives the user's own files the names that loaders accept: they ignore "LAMPS.JAR". */
async function renameOwnJars({ record, serverPath, kind }: ChangingServer): Promise<void> {
  const { active } = await readJars(serverPath, kind);
  const { jars: installed } = await readContentRecord(serverPath);
  const ignored = active.filter(
    (name) => !name.endsWith('.jar') && !installed.some(({ path }) => path === `${kind}/${name}`),
  );
  if (ignored.length === 0 || (await gameRunningIn(serverPath))) return;
  const listed = rowsOf(record, kind).map(fileOf);
  for (const name of ignored) {
    const isSame = (other: string) => other.endsWith('.jar') && other.toLowerCase() === name.toLowerCase();
    if (!active.some(isSame)) {
      await renameJar(serverPath, kind, name, listed.find(isSame) ?? withJarEnding(name));
    }
  }
}

/** The jars of a server without those that the application is installing or deleting. */
async function readSettledJars({ record, serverPath, kind }: ChangingServer): Promise<PresentJars> {
  const content = await readContentRecord(serverPath);
  const jars = settledJars(await readJars(serverPath, kind), kind, content);
  const leaving = new Set(record.removedJars);
  for (const { path, sha512 } of content.jars.filter((jar) => isDeletedByNextStart(record, kind, jar))) {
    const places = [path, path.replace('/', '-disabled/')].map((place) => digestOf(join(serverPath, place)));
    // A file that the user has changed stays.
    if ((await Promise.all(places)).includes(sha512)) leaving.add(jarName(path));
  }
  const isStaying = (name: string) => !leaving.has(name);
  return { active: jars.active.filter(isStaying), disabled: jars.disabled.filter(isStaying) };
}

/** Updates the record to the jars in the folder. */
async function syncJars(serverId: string, server: ChangingServer): Promise<void> {
  const { serverPath, kind } = server;
  await checkServerFolder(server.record); // without its drive, a folder may look empty
  await finishRemoval(server);
  const warn = (error: unknown) => console.warn(`[Mods] Not all jars of ${serverId} were moved:`, error);
  await moveSwitchedJars(server).catch(warn);
  await renameOwnJars(server).catch(warn);
  const { record } = await findContentServer(serverId);
  const { jars: installed } = await readContentRecord(serverPath);
  const jars = await readSettledJars({ ...server, record });
  if (!reconciled(record, kind, jars, installed)) return;
  await updateServerInList(serverId, (server) => reconciled(server, kind, jars, installed) ?? {});
}

/** Updates the record before the list is shown, unless the folder is locked. */
export async function syncServerModFilesInternal(serverId: string): Promise<void> {
  const { kind, record } = await findContentServer(serverId);
  // The folder of a shared server is empty until its first start.
  if (kind && !isServerFolderLocked(serverId) && !record.multihostSetupPending)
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
    // The next start fetches the missing jar of an enabled entry from its catalogue.
    const isFetched = row && keyOf(row).source !== 'custom' && !(await hasJar(serverPath, kind, name));
    if (!isFetched) {
      if (enable) {
        const path = join(serverPath, `${kind}-disabled`, name);
        await checkNoSameJar(serverPath, kind, [{ path, name }]);
      }
      await moveJar(serverPath, kind, name, enable).catch(async (error) => {
        await syncJars(serverId, server); // the jar may still be in the list
        throw error;
      });
    }
    await updateServerInList(serverId, (current) => withSwitched(current, kind, name, enable));
  });

export const importServerModFiles = (serverId: string, paths: readonly string[] = []): Promise<void> =>
  withJarLock(serverId, async (server) => {
    if (paths.length === 0) throw new Error('No files provided');
    const other = paths.find((path) => !isJar(path));
    if (other !== undefined) jarName(other);
    for (const path of paths) await checkJar(path);
    await checkFolderIsFree(server.record);
    await finishRemoval(server); // a new file may have the name of a deleted one
    const own = paths.map((path) => ({ path, name: jarName(path) }));
    await checkNoSameJar(server.serverPath, server.kind, own);
    try {
      for (const jar of own) {
        const { path, name } = await withFreeName(server, jar);
        await addJar(path, server.serverPath, server.kind, name);
      }
    } finally {
      const { record } = await findContentServer(serverId);
      await syncJars(serverId, { ...server, record }); // includes jars that were copied before a failure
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
