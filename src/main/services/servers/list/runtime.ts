import { FailureError } from '#node/failure';
import { inAnsweringFolder } from '#node/folders/answering';
import { gameRunningIn } from '#node/game-process';
import { checkWorldsAreFree } from '#node/held-worlds';
import { exists } from '#node/places';
import type { PlainResult } from '#shared/types/result';
import type { ServerChange, StoredServer } from '#shared/types/server-record';

/** What the list needs of those who run the servers. */
export interface ServerRuntime {
  /** Whether a server's game runs, or is on its way up or down. */
  readonly isServerActive: (serverId: string) => boolean;
  /** Also ends a start that is under way. */
  readonly stopExistingServer: (
    serverId: string,
    options: { readonly waitForFullState: boolean },
  ) => Promise<PlainResult>;
  /** Ends the control service of a folder, and whatever game runs there. */
  readonly endServiceOfFolder: (serverPath: string) => Promise<void>;
  /** Finishes or undoes a restore of a server that was cut short: its folder may be half old and half new. */
  readonly settleRestore: (server: StoredServer) => Promise<void>;
  /** Follows the files of a server, unless somebody does already. */
  readonly startWatchers: (serverId: string) => Promise<void>;
  /** Answers when nothing holds a file of the server any more. */
  readonly stopWatchersAsync: (serverId: string) => Promise<void>;
  /** Has the control service of a server take over what was changed in its record; without one, its next start does. */
  readonly syncSettings: (server: StoredServer, change: ServerChange) => Promise<void>;
}

type HeldReason = 'serverFolderHeld' | 'serverBeingRestored';

/** The servers whose folders are held, and what others are told meanwhile. */
const held = new Map<string, HeldReason>();
const backedUp = new Set<string>();

/** Whether the folder of a server is being moved, copied, removed or restored. Nobody may start the server meanwhile. */
export const isServerFolderHeld = (serverId: string): boolean => held.has(serverId);

/** Fails while the folder of a server is held, and tells why. */
export function checkFolderNotHeld({ id, name }: Pick<StoredServer, 'id' | 'name'>): void {
  const reason = held.get(id);
  if (reason) throw new FailureError(reason, { server: name });
}

/**
 * Fails while something written into the folder of a server would be lost: with the old folder when it is on its way
 * elsewhere, or in a new one when it is gone or its drive away. That would pass for the server, without its world.
 */
export async function checkFolderTakesChanges(
  server: Pick<StoredServer, 'id' | 'name' | 'serverPath'>,
): Promise<void> {
  const { name, serverPath = '' } = server;
  const isThere = await inAnsweringFolder(serverPath, () => exists(serverPath));
  checkFolderNotHeld(server);
  if (!isThere) throw new FailureError('serverFolderMissing', { server: name, folder: serverPath });
}

/** Whether a backup of a server is being made; without an id, of any server. */
export const isBackupUnderWay = (serverId?: string): boolean =>
  serverId === undefined ? backedUp.size > 0 : backedUp.has(serverId);

/** Reads the whole folder of a server, which may run or be started meanwhile, but stays where and what it is. */
export async function backingUpFolder<Value>(
  server: StoredServer,
  work: () => Promise<Value>,
): Promise<Value> {
  const { id } = server;
  checkFolderNotHeld(server);
  if (backedUp.has(id)) throw new FailureError('backupRunning', { serverId: id });
  backedUp.add(id);
  try {
    return await work();
  } finally {
    backedUp.delete(id);
  }
}

/** Does something to the folder of a server that nothing else may come between. */
export async function holdingFolder<Value>(
  server: StoredServer,
  work: () => Promise<Value>,
  reason: HeldReason = 'serverFolderHeld',
): Promise<Value> {
  const { id, name } = server;
  checkFolderNotHeld(server);
  if (backedUp.has(id)) throw new FailureError('serverBeingBackedUp', { server: name });
  held.set(id, reason);
  try {
    return await work();
  } finally {
    held.delete(id);
  }
}

type FolderWork = <Value>(server: StoredServer, work: () => Promise<Value>) => Promise<Value>;
let folderWork: FolderWork = (_server, work) => work();

/** Sets how work on a whole folder waits for other work on the files in it, such as an upload of its world. */
export const orderFolderWork = (order: FolderWork): void => {
  folderWork = order;
};

/** Moves, copies or replaces a folder that is held, when nothing else uses its files. */
export const inFolderOrder: FolderWork = (server, work) => folderWork(server, work);

/** The same for a server that must not run, because its world would be torn. */
export const holdingIdleFolder = <Value>(
  server: StoredServer,
  runtime: Pick<ServerRuntime, 'isServerActive'>,
  work: () => Promise<Value>,
): Promise<Value> =>
  holdingFolder(server, async () => {
    if (runtime.isServerActive(server.id) || (await hasGame(server))) {
      throw new FailureError('serverMustStop', { server: server.name });
    }
    if (server.serverPath) await checkWorldsAreFree(server.serverPath);
    return inFolderOrder(server, work);
  });

/** Whether a game runs in its folder, and be it one that an earlier run of the application has started. */
export const hasGame = async ({ serverPath }: StoredServer): Promise<boolean> =>
  serverPath !== undefined && (await gameRunningIn(serverPath)) !== undefined;

/** Follows the files of a server that has just come into its folder. Nobody waits for that. */
export function followFiles(serverId: string, { startWatchers }: ServerRuntime): void {
  startWatchers(serverId).catch((error) => console.error(`[ServerList] Files of ${serverId}:`, error));
}
