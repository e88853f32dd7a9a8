import { readContentRecord } from '#node/content-record';
import { FailureError, failureOf } from '#node/failure';
import { reliableRetry } from '#node/retry';
import type { ContentSide } from '#shared/rules/content-fit';
import { belongsToGeyser } from '#shared/rules/geyser-compatibility';
import { type ContentRow, isForPlayers, serverModListEntry } from '#shared/rules/installed-content';
import { isGeyserPlugin } from '#shared/rules/paper-plugins';
import type { Failure } from '#shared/texts/failures';
import type { ContentToAdd } from '#shared/types/content';
import type { ContentKey } from '#shared/types/contract/content/installed';
import type { JarRow } from '#shared/types/control/content';
import type { RequiredModRow, ServerRecord } from '#shared/types/server-record';
import {
  askService,
  getOrSpawnMcConnectionForServerId,
  McServerHttpError,
} from '../../servers/control-service';
import { updateServerInList, withInstallation } from '../../servers/list';
import {
  enrichCurseForgeModEntriesForMcServer,
  enrichSelectedPluginsCfForMcServer,
  holdCurseForgeFiles,
} from '../curseforge';
import { type ContentKind, moveJar, type PresentJars, readJars } from './folders';
import { deleteJar, finishRemoval, toggleServerMod } from './jars';
import {
  fileOf,
  isRemoved,
  isReplaced,
  isSameMod,
  removedJarsSince,
  rowsOf,
  withClientMod,
  withGeyser,
  withInstalled,
  withoutClientMod,
  withoutPendingRemovals,
  withoutRow,
  withoutUpdate,
  withPendingRemovals,
  withRemovedRow,
} from './lists';
import { checkFolderIsFree, findContentServer, withJarLock } from './server';

/** Downloads a jar through the control service. An old file of the same name is replaced only by a complete one. */
async function fetchJar(
  serverId: string,
  kind: ContentKind,
  added: ContentToAdd,
  how: Pick<JarRow, 'givesWay' | 'replaces' | 'enabled'>,
) {
  const { source, projectId, versionId, name, fileName, url, sha512, gameVersion } = added;
  const jar = { projectId, versionId, name, fileName, fileUrl: url, sha512, gameVersion, ...how };
  if (kind === 'mods') {
    const mods = await enrichCurseForgeModEntriesForMcServer([{ ...jar, source }]);
    await askService(await getOrSpawnMcConnectionForServerId(serverId), 'POST /mods', { body: { mods } });
    return;
  }
  // The saved CurseForge address may be outdated, so it is looked up again.
  const fileUrl = source === 'curseforge' ? undefined : url;
  const [body = {}] = await enrichSelectedPluginsCfForMcServer([{ ...jar, pluginSource: source, fileUrl }]);
  await askService(await getOrSpawnMcConnectionForServerId(serverId), 'POST /plugins', { body });
}

/**
 * Whether a file was installed although the service was killed before it responded. A new service completes the
 * interrupted change, and deletes the older build.
 */
async function isInstalledAfterRestart(
  serverId: string,
  kind: ContentKind,
  added: ContentToAdd,
): Promise<boolean> {
  const settle = async () => {
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    await (kind === 'mods' ? askService(service, 'GET /mods') : askService(service, 'GET /plugins'));
    return service.serverPath;
  };
  // Retries, because the old service may still count as running.
  const serverPath = await reliableRetry(settle, { maxRetries: 3, disableDefaultHealthCheck: true });
  const { jars } = await readContentRecord(serverPath);
  return jars.some(
    ({ path, versionId }) => path === `${kind}/${added.fileName}` && versionId === added.versionId,
  );
}

const addToPlayersMods = (serverId: string, mod: ContentToAdd) =>
  updateServerInList(serverId, ({ required_mods = [] }) => ({
    required_mods: withClientMod(required_mods, mod),
  }));

/** Installs one file, updates the list, and removes other versions. Returns failures that the user has to fix. */
async function installOne(
  serverId: string,
  kind: ContentKind,
  added: ContentToAdd,
  isDependency: boolean,
): Promise<readonly Failure[]> {
  const { record: earlier, serverPath: folder } = await findContentServer(serverId);
  const before = await readJars(folder, kind);
  const rows = rowsOf(earlier, kind);
  const older = rows.filter((row) => isReplaced(row, added));
  // Updates the list first, because the service continues if the application ends. Otherwise the next start would
  // restore the old version, and the new file would count as a file of the user.
  await updateServerInList(serverId, (current) => withInstalled(current, kind, added));
  const restoreList = () =>
    updateServerInList(serverId, (current) => withoutUpdate(current, kind, added, rows));
  try {
    const replaces = older.map(fileOf).filter((file) => file !== '');
    await fetchJar(serverId, kind, added, { givesWay: isDependency, replaces, enabled: older[0]?.enabled });
  } catch (error) {
    const isRefusal = error instanceof FailureError || error instanceof McServerHttpError;
    if (isRefusal || !(await isInstalledAfterRestart(serverId, kind, added).catch(() => false))) {
      await restoreList();
      throw error;
    }
  }
  return withJarLock(serverId, async (server) => {
    const { record, serverPath } = server;
    // The service keeps an existing build from the user or a modpack instead of installing this one.
    const after = await readJars(serverPath, kind);
    const isThere = after.active.includes(added.fileName);
    const isOff = !isDependency && after.disabled.includes(added.fileName);
    if (!isThere && !isOff) {
      if (older.some((row) => serverModListEntry(row))) return [];
      await restoreList();
      // The existing jar belongs to the user, so players need the file from the catalogue.
      if (kind === 'mods' && !belongsToGeyser(added)) await addToPlayersMods(serverId, added);
      return [];
    }
    // The service has also deleted other builds of the same mod, which it recognises by their content.
    const gone = removedJarsSince(before, after);
    const replaced = rowsOf(record, kind).filter((row) => isReplaced(row, added, gone));
    // The user may have enabled or disabled the mod during the download.
    const isWantedOn = replaced[0]?.enabled !== false;
    if (isWantedOn ? !isThere : !isOff) await moveJar(serverPath, kind, added.fileName, isWantedOn);
    await updateServerInList(serverId, (current) => withInstalled(current, kind, added, gone));
    const warnings: Failure[] = [];
    const present = [...after.active, ...after.disabled];
    for (const file of new Set(replaced.map(fileOf))) {
      // A jar that was not there before comes from a later installation, which replaces this one.
      if (!present.includes(file)) continue;
      // Many file systems ignore upper and lower case, so this may be the new file.
      if (file.toLowerCase() === added.fileName.toLowerCase()) continue;
      await deleteJar(server, file).catch((error) => warnings.push(failureOf(error)));
    }
    return warnings;
  });
}

/** On Paper servers, installs Geyser and Floodgate together with their settings. */
async function installGeyser({ id, name, port, version }: ServerRecord, serverPath: string): Promise<void> {
  const service = await getOrSpawnMcConnectionForServerId(id);
  await askService(service, 'POST /paper/geyser-first-setup', { body: { port, version } }).catch((error) => {
    const isRunning = error instanceof McServerHttpError && error.status === 409;
    throw isRunning ? new FailureError('serverMustStop', { server: name }, { cause: error }) : error;
  });
  const present = await readJars(serverPath, 'plugins');
  await updateServerInList(id, (server) => withGeyser(server, present));
}

/** Refuses file names with a path, because every later start would fail on such an entry. */
function checkNames(mods: readonly ContentToAdd[]): void {
  const other = mods.find(({ fileName }) => /[/\\]|^\.{1,2}$/.test(fileName));
  if (other) throw new Error(`${JSON.stringify(other.fileName)} is not a file name`);
}

/** Installations on one server that overlap. Each may use the dependencies that another one has installed. */
interface Installations {
  /** The state before the first of them. */
  readonly before: { readonly record: ServerRecord; readonly jars: PresentJars };
  /** The files of each installation that is running or has succeeded. */
  readonly wanted: Set<readonly ContentToAdd[]>;
}

const overlapping = new Map<string, { readonly all: Promise<Installations>; running: number }>();

async function startInstallations(serverId: string): Promise<Installations> {
  const { record, serverPath, kind } = await findContentServer(serverId);
  if (!kind) throw new Error(`${record.name} runs neither mods nor plugins`);
  return { before: { record, jars: await readJars(serverPath, kind) }, wanted: new Set() };
}

/** Runs an installation, and tells it about those on the same server that overlap with it. */
async function withOverlapping<Value>(
  serverId: string,
  install: (all: Installations) => Promise<Value>,
): Promise<Value> {
  const group = overlapping.get(serverId) ?? { all: startInstallations(serverId), running: 0 };
  overlapping.set(serverId, group);
  group.running += 1;
  try {
    return await install(await group.all);
  } finally {
    group.running -= 1;
    if (group.running === 0) overlapping.delete(serverId);
  }
}

/** Whether an overlapping installation needs the same mod as the installation of `mods`. */
const isWantedByOthers = (
  mod: ContentToAdd,
  mods: readonly ContentToAdd[],
  { wanted }: Installations,
): boolean => [...wanted].some((files) => files !== mods && files.some((other) => isSameMod(mod, other)));

/** Installs files in order. The last one is the chosen file, the others are its dependencies. */
export async function installMods(
  serverId: string,
  mods: readonly ContentToAdd[],
  side: ContentSide,
): Promise<readonly Failure[]> {
  checkNames(mods);
  const needs = mods.slice(0, -1);
  if (side === 'client') {
    await updateServerInList(serverId, ({ required_mods = [] }) => {
      const isThere = (mod: ContentToAdd) =>
        required_mods.some((row) => isForPlayers(row) && isReplaced(row, mod));
      const added = mods.filter((mod) => !(needs.includes(mod) && isThere(mod)));
      return { required_mods: added.reduce(withClientMod, required_mods) };
    });
    return [];
  }
  return withInstallation(serverId, () =>
    withOverlapping(serverId, (all) => installTogether(serverId, mods, all)),
  );
}

async function installTogether(
  serverId: string,
  mods: readonly ContentToAdd[],
  all: Installations,
): Promise<readonly Failure[]> {
  const needs = mods.slice(0, -1);
  const release = holdCurseForgeFiles();
  const warnings: Failure[] = [];
  const present: PresentDependency[] = [];
  all.wanted.add(mods);
  try {
    for (const mod of mods) {
      const isDependency = needs.includes(mod);
      const isArriving = isWantedByOthers(mod, mods, all);
      const presentMod = isDependency ? await findPresent(serverId, mod, isArriving) : undefined;
      if (presentMod) present.push(presentMod);
      else warnings.push(...(await installFile(serverId, mod, isDependency)));
    }
  } catch (error) {
    all.wanted.delete(mods);
    await removeNewDependencies(serverId, mods, all).catch((problem) =>
      console.error('[Mods] The dependencies of a failed mod were not removed:', problem),
    );
    throw error;
  } finally {
    release();
  }
  for (const dependency of present) warnings.push(...(await completeDependency(serverId, dependency)));
  return warnings;
}

/** Removes the new dependencies of a mod that could not be installed, except those that other mods need. */
const removeNewDependencies = (
  serverId: string,
  mods: readonly ContentToAdd[],
  all: Installations,
): Promise<void> =>
  withJarLock(serverId, async (server) => {
    const { kind } = server;
    const { before } = all;
    const earlier = rowsOf(before.record, kind);
    const present = [...before.jars.active, ...before.jars.disabled];
    const unused = mods.slice(0, -1).filter((need) => !isWantedByOthers(need, mods, all));
    const removedJars = unused.map(({ fileName }) => fileName).filter((name) => !present.includes(name));
    await updateServerInList(serverId, (current) => withPendingRemovals(current, removedJars));
    for (const need of unused) {
      await updateServerInList(serverId, (current) => withoutUpdate(current, kind, need, earlier));
    }
    await finishRemoval({ ...server, record: (await findContentServer(serverId)).record });
  });

/** A dependency that the server already had. */
interface PresentDependency {
  readonly mod: ContentToAdd;
  readonly row: ContentRow;
  readonly isDisabled: boolean;
}

/** Finds a dependency that the server already has. `isArriving` if another installation may be downloading it. */
async function findPresent(
  serverId: string,
  mod: ContentToAdd,
  isArriving: boolean,
): Promise<PresentDependency | undefined> {
  // The lock waits for a failed installation that is removing its dependencies.
  const { record, serverPath, kind } = await withJarLock(serverId, async (server) => server);
  const row = rowsOf(record, kind).find((one) => serverModListEntry(one) && isReplaced(one, mod));
  if (!row) return undefined;
  const { active, disabled } = await readJars(serverPath, kind);
  const isActive = active.includes(fileOf(row));
  const isDisabled = !isActive && disabled.includes(fileOf(row));
  // The next start downloads a missing file, unless its installation has failed.
  const isUncertain = isArriving && !isActive && !isDisabled;
  return isUncertain ? undefined : { mod, row, isDisabled };
}

/** Installs or updates a file. */
async function installFile(
  serverId: string,
  mod: ContentToAdd,
  isDependency: boolean,
): Promise<readonly Failure[]> {
  // Reads the record again for each file, because the previous download may have taken minutes.
  const { record, serverPath, kind } = await findContentServer(serverId);
  if (!kind) throw new Error(`${record.name} runs neither mods nor plugins`);
  await checkFolderIsFree(record);
  if (kind === 'mods' || !isGeyserPlugin(mod)) return installOne(serverId, kind, mod, isDependency);
  if (!isDependency) await installGeyser(record, serverPath);
  return [];
}

/** Enables a dependency that the server already had, and lists it for players. */
async function completeDependency(
  serverId: string,
  { mod, row, isDisabled }: PresentDependency,
): Promise<readonly Failure[]> {
  if (!isForPlayers(row as RequiredModRow)) await addToPlayersMods(serverId, mod);
  if (!isDisabled) return [];
  try {
    await toggleServerMod(serverId, fileOf(row), true);
    return [];
  } catch (error) {
    const failure = failureOf(error);
    // Another build of the dependency is enabled.
    return failure.code === 'sameJarThere' ? [] : [failure];
  }
}

/** Removes a mod or plugin, and returns the deleted files. */
export async function removeMod(
  serverId: string,
  key: ContentKey,
  side: ContentSide,
): Promise<readonly string[]> {
  if (side === 'client') {
    const { kind } = await findContentServer(serverId);
    await updateServerInList(serverId, (server) => withoutClientMod(server, key, kind === 'mods'));
    return [];
  }
  return withJarLock(serverId, async (server) => {
    await checkFolderIsFree(server.record);
    const { record, serverPath, kind } = server;
    const rows = rowsOf(record, kind);
    const staying = rows.filter((row) => !isRemoved(row, key)).map(fileOf);
    const files = rows
      .filter((row) => isRemoved(row, key))
      .map(fileOf)
      .filter((file) => file !== '' && !staying.includes(file));
    const present = await readJars(serverPath, kind);
    const presentFiles = files.filter((file) => [...present.active, ...present.disabled].includes(file));
    const isThere = presentFiles.length > 0;
    if (isThere) await getOrSpawnMcConnectionForServerId(serverId); // starts the service before the list changes, because that may take long
    // Removes the entry before the file, because the next start would download a listed but missing file again.
    await updateServerInList(serverId, (current) => ({
      ...withoutRow(current, kind, key),
      ...(isThere && withPendingRemovals(current, files)),
    }));
    try {
      for (const file of files) await deleteJar(server, file);
      if (isThere) await updateServerInList(serverId, (current) => withoutPendingRemovals(current, files));
      return presentFiles;
    } catch (error) {
      await updateServerInList(serverId, (current) => ({
        ...withRemovedRow(current, kind, key, rows),
        ...withoutPendingRemovals(current, files),
      }));
      throw error;
    }
  });
}
