import { FailureError, failureOf } from '#node/failure';
import { reliableRetry } from '#node/retry';
import type { ContentSide } from '#shared/rules/content-fit';
import { isGeyserOrFloodgate } from '#shared/rules/geyser-compatibility';
import { isForPlayers, serverModListEntry } from '#shared/rules/installed-content';
import { isGeyserPlugin } from '#shared/rules/paper-plugins';
import type { Failure } from '#shared/texts/failures';
import type { ContentToAdd } from '#shared/types/content';
import type { ContentKey } from '#shared/types/contract/content/installed';
import type { RequiredModRow, ServerRecord } from '#shared/types/server-record';
import {
  askService,
  getOrSpawnMcConnectionForServerId,
  McServerHttpError,
} from '../../servers/control-service';
import { updateServerInList } from '../../servers/list';
import {
  enrichCurseForgeModEntriesForMcServer,
  enrichSelectedPluginsCfForMcServer,
  holdCurseForgeFiles,
} from '../curseforge';
import { type ContentKind, moveJar, type PresentJars, readContentRecord, readJars } from './folders';
import { deleteJar, finishRemoval } from './jars';
import {
  fileOf,
  goneSince,
  isRemoved,
  isReplaced,
  rowsOf,
  withClientMod,
  withGeyser,
  withInstalled,
  withoutClientMod,
  withoutRow,
  withoutUpdate,
  withRemovedRow,
} from './lists';
import { changingJars, checkFolderIsFree, findServer } from './server';

/** Has the control service fetch a file. An older one of that name stays until the new one is whole. */
async function fetchJar(
  serverId: string,
  kind: ContentKind,
  added: ContentToAdd,
  how: { readonly givesWay: boolean; readonly replaces: readonly string[]; readonly enabled?: boolean },
) {
  const { source, projectId, versionId, name, fileName, url, sha512, gameVersion } = added;
  const jar = { projectId, versionId, name, fileName, fileUrl: url, sha512, gameVersion, ...how };
  if (kind === 'mods') {
    const mods = await enrichCurseForgeModEntriesForMcServer([{ ...jar, source }]);
    await askService(await getOrSpawnMcConnectionForServerId(serverId), 'POST /mods', { body: { mods } });
    return;
  }
  // What the catalogue said when it was chosen may no longer work.
  const fileUrl = source === 'curseforge' ? undefined : url;
  const [body = {}] = await enrichSelectedPluginsCfForMcServer([{ ...jar, pluginSource: source, fileUrl }]);
  await askService(await getOrSpawnMcConnectionForServerId(serverId), 'POST /plugins', { body });
}

/**
 * Whether a file is there although the service was killed before it could say so. A new one ends what was begun, and
 * takes the older build away.
 */
async function hasArrived(serverId: string, kind: ContentKind, added: ContentToAdd): Promise<boolean> {
  const settle = async () => {
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    await (kind === 'mods' ? askService(service, 'GET /mods') : askService(service, 'GET /plugins'));
    return service.serverPath;
  };
  // The old service may count as alive for another moment.
  const serverPath = await reliableRetry(settle, { maxRetries: 3, disableDefaultHealthCheck: true });
  const { jars } = await readContentRecord(serverPath);
  return jars.some(
    ({ path, versionId }) => path === `${kind}/${added.fileName}` && versionId === added.versionId,
  );
}

const askOfPlayers = (serverId: string, mod: ContentToAdd) =>
  updateServerInList(serverId, ({ required_mods = [] }) => ({
    required_mods: withClientMod(required_mods, mod),
  }));

/** Puts one file into the server and onto its list, in place of another version. Returns what is left to do by hand. */
async function installOne(
  serverId: string,
  kind: ContentKind,
  added: ContentToAdd,
  isNeed: boolean,
): Promise<readonly Failure[]> {
  const { record: earlier, serverPath: folder } = await findServer(serverId);
  const before = await readJars(folder, kind);
  const rows = rowsOf(earlier, kind);
  const older = rows.filter((row) => isReplaced(row, added));
  // The service goes on without us. The next start would bring back an old version that is still listed then, and what is
  // not listed would pass for a file of the user's own.
  await updateServerInList(serverId, (current) => withInstalled(current, kind, added));
  const takeBack = () => updateServerInList(serverId, (current) => withoutUpdate(current, kind, added, rows));
  try {
    const replaces = older.map(fileOf).filter((file) => file !== '');
    await fetchJar(serverId, kind, added, { givesWay: isNeed, replaces, enabled: older[0]?.enabled });
  } catch (error) {
    const isRefusal = error instanceof FailureError || error instanceof McServerHttpError;
    if (isRefusal || !(await hasArrived(serverId, kind, added).catch(() => false))) {
      await takeBack();
      throw error;
    }
  }
  return changingJars(serverId, async (server) => {
    const { record, serverPath } = server;
    // A build that the user or a pack has chosen already does as well.
    const after = await readJars(serverPath, kind);
    const isThere = after.active.includes(added.fileName);
    const isOff = !isNeed && after.disabled.includes(added.fileName);
    if (!isThere && !isOff) {
      if (older.some((row) => serverModListEntry(row))) return [];
      await takeBack();
      // A jar of the user's own, which players do not get from the server.
      if (kind === 'mods' && !isGeyserOrFloodgate(added)) await askOfPlayers(serverId, added);
      return [];
    }
    // Other builds of it, which the service knows by what is in them, have gone with its arrival.
    const gone = goneSince(before, after);
    const replaced = rowsOf(record, kind).filter((row) => isReplaced(row, added, gone));
    // It may have been switched while the file was on its way.
    const isWantedOn = replaced[0]?.enabled !== false;
    if (isWantedOn ? !isThere : !isOff) await moveJar(serverPath, kind, added.fileName, isWantedOn);
    await updateServerInList(serverId, (current) => withInstalled(current, kind, added, gone));
    const left: Failure[] = [];
    for (const file of new Set(replaced.map(fileOf))) {
      // Most drives take names that differ only in capitals for one file.
      if (file === '' || file.toLowerCase() === added.fileName.toLowerCase()) continue;
      await deleteJar(server, file).catch((error) => left.push(failureOf(error)));
    }
    return left;
  });
}

/** On Paper, Geyser and Floodgate come together and with their settings, whichever of them was chosen. */
async function installGeyser({ id, name, port, version }: ServerRecord, serverPath: string): Promise<void> {
  const service = await getOrSpawnMcConnectionForServerId(id);
  await askService(service, 'POST /paper/geyser-first-setup', { body: { port, version } }).catch((error) => {
    const isRunning = error instanceof McServerHttpError && error.status === 409;
    throw isRunning ? new FailureError('serverMustStop', { server: name }, { cause: error }) : error;
  });
  const present = await readJars(serverPath, 'plugins');
  await updateServerInList(id, (server) => withGeyser(server, present));
}

/** A name that leads elsewhere must not get onto a list: every start would fail over it. */
function checkNames(mods: readonly ContentToAdd[]): void {
  const other = mods.find(({ fileName }) => /[/\\]|^\.{1,2}$/.test(fileName));
  if (other) throw new Error(`${JSON.stringify(other.fileName)} is not a file name`);
}

/** Adds files in their order: the last one was chosen, and the others are what it needs. */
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
  const { record, serverPath, kind } = await findServer(serverId);
  if (!kind) throw new Error(`${record.name} runs neither mods nor plugins`);
  const before = { record, jars: await readJars(serverPath, kind) };
  const release = holdCurseForgeFiles();
  const left: Failure[] = [];
  const neededByPlayers: ContentToAdd[] = [];
  try {
    for (const mod of mods) {
      left.push(...(await installUnlessThere(serverId, mod, needs.includes(mod), neededByPlayers)));
    }
  } catch (error) {
    await takeBack(serverId, needs, before).catch((problem) =>
      console.error(`[Mods] Dependencies of a refused mod stay on ${record.name}:`, problem),
    );
    throw error;
  } finally {
    release();
  }
  for (const mod of neededByPlayers) await askOfPlayers(serverId, mod);
  return left;
}

/** Removes the dependencies that were installed for a mod which then could not be installed itself. */
const takeBack = (
  serverId: string,
  needs: readonly ContentToAdd[],
  before: { readonly record: ServerRecord; readonly jars: PresentJars },
): Promise<void> =>
  changingJars(serverId, async (server) => {
    const { kind } = server;
    const earlier = rowsOf(before.record, kind);
    const present = [...before.jars.active, ...before.jars.disabled];
    const removedJars = needs.map(({ fileName }) => fileName).filter((name) => !present.includes(name));
    await updateServerInList(serverId, (current) => ({
      ...needs.reduce((now, need) => ({ ...now, ...withoutUpdate(now, kind, need, earlier) }), current),
      removedJars,
    }));
    await finishRemoval({ ...server, record: (await findServer(serverId)).record });
  });

/** `neededByPlayers` receives dependencies that the server has already, but its players may not have. */
async function installUnlessThere(
  serverId: string,
  mod: ContentToAdd,
  isNeed: boolean,
  neededByPlayers: ContentToAdd[],
): Promise<readonly Failure[]> {
  // Asked anew for each: the one before may have taken minutes.
  const { record, serverPath, kind } = await findServer(serverId);
  if (!kind) throw new Error(`${record.name} runs neither mods nor plugins`);
  await checkFolderIsFree(record);
  const there = rowsOf(record, kind).find((row) => serverModListEntry(row) && isReplaced(row, mod));
  const isGeyser = kind === 'plugins' && isGeyserPlugin(mod);
  if (isNeed && (there || isGeyser)) {
    // What is added needs it on the players' side as well.
    if (there && kind === 'mods' && !isForPlayers(there as RequiredModRow)) neededByPlayers.push(mod);
    return [];
  }
  if (!isGeyser) return installOne(serverId, kind, mod, isNeed);
  await installGeyser(record, serverPath);
  return [];
}

/** Answers the files that were deleted. */
export async function removeMod(
  serverId: string,
  key: ContentKey,
  side: ContentSide,
): Promise<readonly string[]> {
  if (side === 'client') {
    const { kind } = await findServer(serverId);
    await updateServerInList(serverId, (server) => withoutClientMod(server, key, kind === 'mods'));
    return [];
  }
  return changingJars(serverId, async (server) => {
    await checkFolderIsFree(server.record);
    const { record, serverPath, kind } = server;
    const rows = rowsOf(record, kind);
    const staying = rows.filter((row) => !isRemoved(row, key)).map(fileOf);
    const files = rows
      .filter((row) => isRemoved(row, key))
      .map(fileOf)
      .filter((file) => file !== '' && !staying.includes(file));
    const present = await readJars(serverPath, kind);
    const found = files.filter((file) => [...present.active, ...present.disabled].includes(file));
    const isThere = found.length > 0;
    if (isThere) await getOrSpawnMcConnectionForServerId(serverId); // which may take a while
    // The row goes first: the next start would fetch again what is listed and not there.
    await updateServerInList(serverId, (current) => ({
      ...withoutRow(current, kind, key),
      ...(isThere && { removedJars: files }),
    }));
    try {
      for (const file of files) await deleteJar(server, file);
      if (isThere) await updateServerInList(serverId, { removedJars: undefined });
      return found;
    } catch (error) {
      await updateServerInList(serverId, (current) => ({
        ...withRemovedRow(current, kind, key, rows),
        removedJars: undefined,
      }));
      throw error;
    }
  });
}
