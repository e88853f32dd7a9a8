import { abortableSleep } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { folderState } from '#node/folders/folder-state';
import { WAKE_MS } from '#node/folders/folder-timeout';
import { gameRunningIn } from '#node/game-process';
import { checkWorldsAreFree } from '#node/open-worlds';
import type { PlainResult } from '#shared/types/result';
import type { ServerChange, StoredServer } from '#shared/types/server-record';

/** Functions of the services that run servers, which import this folder and therefore cannot be imported here. */
export interface ServerRuntime {
  /** Whether a server is running, starting or stopping. */
  readonly isServerActive: (serverId: string) => boolean;
  /** Also cancels a start. */
  readonly stopExistingServer: (
    serverId: string,
    options: { readonly waitForFullState: boolean },
  ) => Promise<PlainResult>;
  /** Stops the control service of a folder and any game that runs there. */
  readonly endServiceOfFolder: (serverPath: string) => Promise<void>;
  /** Completes or undoes an interrupted restore, which may have left a mix of old and new files. */
  readonly finishInterruptedRestore: (server: StoredServer) => Promise<void>;
  /** Watches the files of a server, unless they are already watched. */
  readonly startWatchers: (serverId: string) => Promise<void>;
  /** Resolves when the watchers have closed all files of the server. */
  readonly stopWatchersAsync: (serverId: string) => Promise<void>;
  /** Applies changed settings through the control service. Without one, the next start applies them. */
  readonly syncSettings: (server: StoredServer, change: ServerChange) => Promise<void>;
}

type HeldReason = 'serverFolderHeld' | 'serverBeingRestored';

/** The locked server folders, with the reason that refused callers receive. */
const held = new Map<string, HeldReason>();
const backedUp = new Set<string>();

/** Whether the folder is being moved, copied, removed or restored. The server cannot start meanwhile. */
export const isServerFolderLocked = (serverId: string): boolean => held.has(serverId);

/** Throws with the reason if the folder of a server is locked. */
export function checkFolderNotLocked({ id, name }: Pick<StoredServer, 'id' | 'name'>): void {
  const reason = held.get(id);
  if (reason) throw new FailureError(reason, { server: name });
}

type ServerWithFolder = Pick<StoredServer, 'id' | 'name' | 'serverPath' | 'lastStartedAt'>;

/**
 * Throws unless the folder of a server is there with its files. The folder of a server that was played is never empty:
 * an empty one is the place where its disconnected drive appears.
 */
export async function checkServerFolder({
  name,
  serverPath: folder = '',
  lastStartedAt,
}: ServerWithFolder): Promise<void> {
  const state = await folderState(folder, WAKE_MS);
  if (state === 'silent') throw new FailureError('folderSilent', { folder });
  if (state === 'deleted') throw new FailureError('serverFolderMissing', { server: name, folder });
  if (state === 'away' || (state === 'empty' && lastStartedAt)) {
    throw new FailureError('serverFilesAway', { server: name, folder });
  }
}

/**
 * Throws if changes in the folder of a server would be lost, because it is being moved or is missing. Writing to a
 * missing folder would create a new one, which would look like the server without its world.
 */
export async function checkFolderTakesChanges(server: ServerWithFolder): Promise<void> {
  // A folder that is being moved is missing for that reason.
  await checkServerFolder(server).finally(() => checkFolderNotLocked(server));
}

/** Whether a backup of a server is in progress; without an id, of any server. */
export const isBackupUnderWay = (serverId?: string): boolean =>
  serverId === undefined ? backedUp.size > 0 : backedUp.has(serverId);

/** Prevents moving, removing and restoring a folder during a backup. The server may run and start. */
export async function withFolderBackupLock<Value>(
  server: StoredServer,
  work: () => Promise<Value>,
): Promise<Value> {
  const { id } = server;
  checkFolderNotLocked(server);
  if (backedUp.has(id)) throw new FailureError('backupRunning', { serverId: id });
  backedUp.add(id);
  try {
    return await work();
  } finally {
    backedUp.delete(id);
  }
}

const CHECK_MS = 250;
/** The servers whose backups wait for other work. */
const paused = new Set<string>();

/** Whether a backup, a restore or other work on the folder of a server would be cut short by the end of the application. */
export const isFolderWorkUnderWay = (): boolean =>
  held.size > 0 || [...backedUp].some((serverId) => !paused.has(serverId));

export async function untilFolderWorkEnds(): Promise<void> {
  while (isFolderWorkUnderWay()) await abortableSleep(CHECK_MS);
}

/**
 * Waits for a running backup of a server, and prevents new ones until the returned function is called. For work whose half
 * would end up in a backup.
 */
export async function pauseBackups(serverId: string, signal: AbortSignal): Promise<() => void> {
  while (backedUp.has(serverId)) await abortableSleep(CHECK_MS, signal);
  backedUp.add(serverId);
  paused.add(serverId);
  return () => {
    backedUp.delete(serverId);
    paused.delete(serverId);
  };
}

/** The number of running installations of mods and plugins, by server. */
const installations = new Map<string, number>();

/** Prevents moving and copying a folder while `work` installs files into it, which may take minutes. */
export async function withInstallation<Value>(serverId: string, work: () => Promise<Value>): Promise<Value> {
  installations.set(serverId, (installations.get(serverId) ?? 0) + 1);
  try {
    return await work();
  } finally {
    const left = (installations.get(serverId) ?? 1) - 1;
    if (left > 0) installations.set(serverId, left);
    else installations.delete(serverId);
  }
}

/** Whether mods or plugins are being installed in a server; without an id, in any server. */
export const isGettingContent = (serverId?: string): boolean =>
  serverId === undefined ? installations.size > 0 : installations.has(serverId);

/** Throws while mods or plugins are being installed in a server. */
export function checkGetsNoContent({ id, name }: Pick<StoredServer, 'id' | 'name'>): void {
  if (isGettingContent(id)) throw new FailureError('serverGetsContent', { server: name });
}

/** Locks the folder of a server while `work` runs. */
export async function withFolderLock<Value>(
  server: StoredServer,
  work: () => Promise<Value>,
  reason: HeldReason = 'serverFolderHeld',
): Promise<Value> {
  const { id, name } = server;
  checkFolderNotLocked(server);
  if (backedUp.has(id)) throw new FailureError('serverBeingBackedUp', { server: name });
  held.set(id, reason);
  try {
    return await work();
  } finally {
    held.delete(id);
  }
}

/** What the work brings into the folder: the content of a backup, or new programs and mods. */
type FolderChange = 'restore' | 'update';
type FolderWork = <Value>(
  server: StoredServer,
  work: () => Promise<Value>,
  change?: FolderChange,
) => Promise<Value>;
let folderWork: FolderWork = (_server, work) => work();

/** Sets the function that makes folder work wait for other work on the same files, such as a world upload. */
export const setFolderWorkQueue = (order: FolderWork): void => {
  folderWork = order;
};

/** Runs work on a locked folder when no other work, such as a world upload, uses its files. */
export const inFolderWorkQueue: FolderWork = (server, work, change) => folderWork(server, work, change);

/** Like `withFolderLock`, for a stopped server. Throws if its game is running, which would damage a copied world. */
export const withIdleFolderLock = <Value>(
  server: StoredServer,
  runtime: Pick<ServerRuntime, 'isServerActive'>,
  work: () => Promise<Value>,
  change?: FolderChange,
): Promise<Value> =>
  withFolderLock(server, async () => {
    if (runtime.isServerActive(server.id) || (await hasGame(server))) {
      throw new FailureError('serverMustStop', { server: server.name });
    }
    checkGetsNoContent(server);
    if (server.serverPath) await checkWorldsAreFree(server.serverPath);
    return inFolderWorkQueue(server, work, change);
  });

/** Whether a game runs in the folder, also one from an earlier run of the application. */
export const hasGame = async ({ serverPath }: StoredServer): Promise<boolean> =>
  serverPath !== undefined && (await gameRunningIn(serverPath)) !== undefined;

/** Starts watching the files of a server in the background. */
export function watchServerFiles(serverId: string, { startWatchers }: ServerRuntime): void {
  startWatchers(serverId).catch((error) =>
    console.error(`[ServerList] The files of ${serverId} are not watched:`, error),
  );
}
