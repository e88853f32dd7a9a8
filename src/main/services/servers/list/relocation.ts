/*
 * Moves the folder of a server or its backups, and copies whole servers, while the saved list is
 * kept in step with the disk. Both moves check the destination before they wait for a folder lock,
 * then check the source under the lock and hand the saving of the record down to the file move as
 * a callback. A copy is entered in the journal first, filled, added to the list and only then
 * marked as finished, so a failure on the way can discard it. The small functions above the class
 * hold the path rules, and the private methods hold the checks and the handling of a full disk.
 */
import { mkdtemp, rmdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, normalize, relative, resolve } from 'node:path';
import { isDiskFull, messageOf } from '#node/errors';
import { errorOf, FailureError, withFullDriveName } from '#node/failure';
import { copyTree } from '#node/folders/copy';
import { checkFolderExists, folderState } from '#node/folders/folder-state';
import { canonicalPathWithTimeout, WAKE_MS } from '#node/folders/folder-timeout';
import type { FolderJournal } from '#node/folders/journal';
import { missingSourceError, moveFolder, removeIfEmpty } from '#node/folders/move';
import { isThere } from '#node/folders/tree';
import { GAME_NOTE } from '#node/game-process';
import { exists, isWithin, makeFolder } from '#node/paths';
import { createServerId, isServerNameDuplicate, toServerFolderName } from '#shared/rules/server-names';
import type { ServerRecord, StoredServer } from '#shared/types/server-record';
import { text } from '../../../texts';
import { checkPathForServer, evaluateForbiddenServerDirectory } from '../folders';
import { switchTasksOff } from './copied-tasks';
import { checkFolderIsOwn, containsServer, findServerWithBackupsIn, isPlaceFree } from './folders';
import { storeAfterFreeingSpace } from './full-disk';
import { joinBackups } from './left-backups';
import { checkHoldsNoOtherWorld, copyWorld, moveWithWorld } from './outer-world';
import {
  checkServerFolder,
  type ServerRuntime,
  watchServerFiles,
  withFolderLock,
  withIdleFolderLock,
} from './runtime';
import { folderOf, type ServerList, type Servers } from './server-list';

/** Checks the parent folder that the user has chosen for a server or its backups. */
function checkedParent(path: string, kind: 'server' | 'backup'): string {
  const parent = normalize(path);
  // A relative path gets a verdict of the same shape as a forbidden folder, so both cases end in
  // the one error below.
  const verdict = isAbsolute(parent)
    ? evaluateForbiddenServerDirectory(parent)
    : ({
        forbidden: true,
        label: text('main.serverDirectory.pathMustBeAbsolute'),
        failure: undefined,
      } as const);
  if (!verdict.forbidden) return parent;
  throw new Error(
    `Invalid ${kind} location (blocked: ${verdict.label}). Choose a folder outside system, Documents, cloud-synced paths, and app install locations.`,
    { cause: verdict.failure && errorOf(verdict.failure) },
  );
}

/**
 * Compares the paths as written and also in canonical form, because a link or another spelling can
 * hide that one folder lies in the other. One match is enough, and a path without a canonical form
 * is compared as written.
 */
async function liesIn(path: string, folder: string): Promise<boolean> {
  const [place, whole] = await Promise.all([path, folder].map(canonicalPathWithTimeout));
  return isWithin(path, folder) || isWithin(place ?? path, whole ?? folder);
}

/** Refuses a backup folder inside the server folder, which a restore replaces. */
async function checkIsOutside(backups: string, server: StoredServer): Promise<void> {
  // A server without a folder passes, since nothing can lie inside it.
  const folder = server.serverPath;
  if (folder && (await liesIn(backups, folder))) {
    throw new FailureError('backupsInsideServer', { server: server.name, folder });
  }
}

/** A server inside its backup folder would be moved or deleted together with the backups. */
async function checkNotAmongBackups(
  folder: string | undefined,
  { name, backupPath }: StoredServer,
): Promise<void> {
  if (folder && backupPath && (await liesIn(folder, backupPath))) {
    throw new FailureError('serverAmongBackups', { server: name, folder: backupPath });
  }
}

/** Checks write access by creating a folder, the only reliable check on all systems. */
async function checkTakesBackups(folder: string): Promise<void> {
  try {
    // This creates the folder if it is missing, and the folder stays even if the move is refused
    // later. Only the probe folder is removed, and its random suffix keeps it from meeting an
    // existing name.
    await makeFolder(folder);
    await rmdir(await mkdtemp(join(folder, '.vezorivarive-')));
  } catch (error) {
    throw new FailureError('backupsFolderNotWritable', { folder }, { cause: error });
  }
}

/** The record fields that change when the server's folder moves, including all paths inside the folder. */
function inFolder(
  serverPath: string,
  { serverPath: before, backupPath, javaPath, playedJavaPath, resourcePack }: StoredServer,
): Pick<StoredServer, 'backupPath' | 'javaPath' | 'playedJavaPath' | 'resourcePack'> & {
  readonly serverPath: string;
} {
  // Moves a path along only if it is absolute and lies in the old folder. With a move from
  // /games/a to /srv/a, /games/a/java/bin becomes /srv/a/java/bin, while /opt/java, a relative
  // path or a missing one stays as it is.
  const movedPath = (path: string | undefined) =>
    before && path && isAbsolute(path) && isWithin(path, before)
      ? join(serverPath, relative(before, path))
      : path;
  return {
    serverPath,
    backupPath: movedPath(backupPath),
    javaPath: movedPath(javaPath),
    playedJavaPath: movedPath(playedJavaPath),
    resourcePack: resourcePack && { ...resourcePack, localPath: movedPath(resourcePack.localPath) },
  };
}

/** Possible names for a copy: `name-copy`, `name-copy_1`, `name-copy_2` and so on. */
function* copyNames(name: string): Generator<string, never> {
  // The generator never ends, and its return type `never` lets callers use `next().value` as a
  // string without a check for the end.
  yield `${name}-copy`;
  for (let count = 1; ; count++) yield `${name}-copy_${count}`;
}

/**
 * Moves and copies the folders of servers and updates their records. After a failure, files and records are unchanged.
 */
export class ServerRelocation {
  constructor(
    private readonly list: ServerList,
    private readonly runtime: ServerRuntime,
    private readonly journal: FolderJournal,
  ) {}

  /**
   * The new folder is named after the server, not after its present folder, so a move can also
   * change the folder name.
   */
  async moveServer(serverId: string, newParent: string): Promise<Servers> {
    const server = await this.#find(serverId);
    const target = join(checkedParent(newParent, 'server'), toServerFolderName(server.name));
    checkPathForServer(target, server.serverType);
    // Checks the record as it would be after the move. Backups inside the server folder travel
    // with it, so they are compared at their new place.
    await checkNotAmongBackups(target, { ...server, ...inFolder(target, server) });
    try {
      return await withIdleFolderLock(server, this.runtime, async () => {
        // A restore replaces the server folder, so an interrupted one has to be completed before
        // that folder is checked and moved.
        await this.runtime.finishInterruptedRestore(server);
        await this.#checkSource(folderOf(server), serverId);
        await checkServerFolder(server);
        await checkHoldsNoOtherWorld(folderOf(server), await this.list.others(serverId));
        // The watchers stop only after the checks have passed. An earlier failure therefore leaves
        // them running, and from here on the `finally` block starts them again after success and
        // failure alike.
        await this.runtime.stopWatchersAsync(serverId);
        try {
          // Derives the new paths from the record at the time of saving, not from the one read
          // before the lock, so that a path changed in between is not overwritten.
          const store = () => this.list.update(serverId, (current) => inFolder(target, current));
          return await moveWithWorld(
            server,
            () => this.#move(server, folderOf(server), target, store),
            () => this.#find(serverId),
          );
        } finally {
          watchServerFiles(serverId, this.runtime);
        }
      });
    } catch (error) {
      console.error(`Error updating server path for ${serverId}: ${messageOf(error)}`);
      throw error;
    }
  }

  /**
   * Moves the backups if their folder is reachable and used by this server alone. It merges them
   * if the target already holds earlier backups of this server, and otherwise changes only the
   * record and leaves the old folder where it is.
   */
  async moveBackups(serverId: string, newParent: string): Promise<Servers> {
    const server = await this.#find(serverId);
    const parent = checkedParent(newParent, 'backup');
    const target = join(parent, `${toServerFolderName(server.name)}-backups`);
    await checkIsOutside(target, server);
    await checkNotAmongBackups(server.serverPath, server);
    // Tests the parent and not the target itself, because the target must not be created before it
    // is known whether backups will be moved there.
    await checkTakesBackups(parent);
    return withFolderLock(server, async () => {
      // Without a recorded folder, the backups are expected in `backups` inside the server folder.
      const present = server.backupPath || join(folderOf(server), 'backups');
      const { serverPath } = server;
      // For backups inside the server folder, that folder must be present first. Otherwise backups
      // on an absent drive could pass for backups that do not exist.
      if (serverPath && (await liesIn(present, serverPath))) await checkFolderExists(serverPath, WAKE_MS);
      const state = await folderState(present, WAKE_MS);
      const store = (isLeft: boolean) =>
        this.list.update(serverId, ({ leftBackupPaths = [] }) => {
          // Takes out both paths first, so that the present folder is listed at most once and the
          // target is not listed as left behind while it is in use. With [X, T] on the list,
          // present folder P and target T, an unreachable P gives [X, P].
          const left = leftBackupPaths.filter((path) => path !== target && path !== present);
          return { backupPath: target, leftBackupPaths: isLeft ? [...left, present] : left };
        });
      // Backups of two servers in one folder cannot be told apart, so all of them stay.
      const isShared = (await findServerWithBackupsIn(present, this.list, serverId)) !== undefined;
      // The target may still hold backups that an earlier move left there. These belong to this
      // server, so the folders are joined instead of the target being treated as a new place.
      const isEarlierPlace = server.leftBackupPaths?.includes(target) === true && (await exists(target));
      if ((state === 'filled' || state === 'empty') && !isShared) {
        if (!isEarlierPlace) return this.#move(server, present, target, () => store(false));
        await this.#checkTarget(target, serverId);
        // If joining does not report success, the present folder stays on record as left behind,
        // so its backups are not forgotten.
        return store(!(await joinBackups(present, target)));
      }
      // Nothing is moved from here on: the old folder is gone, unreachable or shared.
      await this.#checkTarget(target, serverId);
      if (!isEarlierPlace) await removeIfEmpty(target); // files of the user would be deleted with the server
      await makeFolder(target); // a missing folder would look like a disconnected drive
      // Only an unreachable folder is remembered as left behind.
      return store(state === 'away' || state === 'silent');
    });
  }

  async copyServer(serverId: string): Promise<ServerRecord> {
    const original = await this.list.find(serverId);
    if (!original) throw new FailureError('serverNotFound', { serverId });
    if (original.multihostSetupPending)
      throw new FailureError('sharedNotFetchedYet', { server: original.name });
    return withIdleFolderLock(original, this.runtime, async () => {
      await this.runtime.finishInterruptedRestore(original);
      const server = await this.#find(serverId); // with the version and mods of a restored backup
      // Resolving also drops a trailing separator, which matters because the copy's name is
      // appended to this path: /games/a/ must lead to /games/a-copy and not to /games/a/-copy.
      const source = resolve(folderOf(server));
      await this.#checkSource(source, serverId);
      await checkServerFolder(server);
      const { folder, backupPath } = await this.#placeForCopy(source, server.backupPath);
      let id: string;
      try {
        // The journal has to know the folder before the first file is written, so that a partial
        // copy can be recognised and discarded.
        await this.journal.begin(folder, 'copy').catch(withFullDriveName(folder));
        // Copies the targets of links, so that two servers never use the same world.
        const how = { outerLinks: 'follow', without: [GAME_NOTE], isNewTarget: true } as const;
        await copyTree(source, folder, how)
          .then(() => copyWorld(server, { ...server, serverPath: folder }))
          .catch(withFullDriveName(folder));
        // The backup folder found for the copy overrides the one from `inFolder`, which would
        // still be the original's if it lies outside the server. Errors here name the drive of the
        // list, not that of the copy.
        id = await this.#addCopy(server, { ...inFolder(folder, server), backupPath }).catch(
          withFullDriveName(this.list.userDataDir),
        );
      } catch (error) {
        // A failed cleanup is only logged, so that the caller still gets the error that stopped
        // the copy.
        await this.journal
          .discard(folder)
          .catch((error) =>
            console.error(`[ServerList] The incomplete copy ${folder} was not deleted:`, error),
          );
        throw error;
      }
      // Stands outside the `try` block on purpose: the copy is already in the list, so a failure
      // here must not discard its folder.
      await this.journal.finish(folder);
      watchServerFiles(id, this.runtime);
      return this.#find(id);
    });
  }

  async #find(serverId: string): Promise<ServerRecord> {
    const server = await this.list.find(serverId);
    if (!server) {
      const cause = new FailureError('serverNotFound', { serverId });
      throw new Error(`Server with ID ${serverId} not found`, { cause });
    }
    return server;
  }

  async #checkSource(folder: string, serverId: string): Promise<void> {
    if (!(await exists(folder))) throw missingSourceError(folder);
    await checkFolderIsOwn(folder, this.list, serverId);
  }

  async #checkTarget(folder: string, serverId: string): Promise<void> {
    if (!(await isPlaceFree(folder, this.list, serverId))) {
      throw new FailureError('folderOfOtherServer', { folder });
    }
  }

  async #move(
    server: StoredServer,
    from: string,
    to: string,
    store: () => Promise<Servers>,
  ): Promise<Servers> {
    // `moveBackups` relies on this check of the source, while `moveServer` has already made it
    // once before stopping the watchers.
    await this.#checkSource(from, server.id);
    await this.#checkTarget(to, server.id);
    // If the files were copied, the old folder still exists and may give up space for saving the
    // list. After a plain rename there is no second copy, so nothing is offered for deletion.
    return moveFolder(this.journal, from, to, (isCopy) =>
      store().catch((error) => this.#storeOnFullDisk(error, isCopy ? [from] : [], store)),
    );
  }

  /** Saves the list after a move on a full disk, by deleting files of the old copy that the server does not need. */
  async #storeOnFullDisk(
    error: unknown,
    copied: readonly string[],
    store: () => Promise<Servers>,
  ): Promise<Servers> {
    const { userDataDir } = this.list;
    const isStored =
      isDiskFull(error) &&
      (await storeAfterFreeingSpace(copied, userDataDir, store, { onlyExpendable: true })) === 'stored';
    return isStored ? this.list.read() : withFullDriveName(userDataDir)(error);
  }

  /** Finds unused names for the copy and its backup folder. */
  async #placeForCopy(source: string, backupsOfSource = source) {
    // The source is a full path, so the names are full paths beside it. For /games/a with backups
    // in /backups/a-backups, the first try is /games/a-copy and /backups/a-copy-backups. Backups
    // inside the server, or none on record, put the new backup folder beside the server instead.
    const names = copyNames(source);
    const beside = isWithin(backupsOfSource, source) ? source : backupsOfSource;
    const isTaken = async (path: string) => (await isThere(path)) || containsServer(path, this.list);
    for (;;) {
      const folder = names.next().value;
      const backupPath = join(dirname(beside), `${basename(folder)}-backups`);
      // Both places must be free under the same name; if only one is taken, both go on to the next
      // number.
      if (!(await isTaken(folder)) && !(await isTaken(backupPath))) return { folder, backupPath };
    }
  }

  async #addCopy(
    source: StoredServer,
    place: Partial<StoredServer> & Pick<Required<StoredServer>, 'serverPath'>,
  ): Promise<string> {
    // Done before the record is added, so the copy is not listed while its tasks are still on.
    await switchTasksOff(place.serverPath);
    const id = createServerId();
    await this.list.change((servers) => {
      // The name is chosen against the list that is being changed, and counted apart from the
      // folder, so a folder ending in `-copy_1` can belong to a server ending in `-copy`.
      const names = copyNames(source.name);
      let name = names.next().value;
      while (isServerNameDuplicate(name, servers)) name = names.next().value;
      // Leaves out fields about earlier runs, the automatic start and the online account.
      const {
        pid,
        status,
        startOnAppLaunch,
        supabaseLocalServerId,
        supabaseUserId,
        lastUploaded,
        leftBackupPaths,
        ...kept
      } = source;
      // The order matters: the new paths replace those of the source, and the new id and name come
      // after both.
      return [...servers, { ...kept, ...place, id, name, isFreshCopy: true }];
    });
    return id;
  }
}
