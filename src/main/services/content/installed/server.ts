import { FailureError } from '#node/failure';
import { KeyedQueue } from '#node/serial-queue';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { checkFolderTakesChanges, getServerRecord, isBackupUnderWay } from '../../servers/list';
import type { ContentKind } from './folders';

interface ContentServer {
  readonly record: ServerRecord;
  readonly serverPath: string;
  /** Nothing for a server that runs neither mods nor plugins: its players can need some all the same. */
  readonly kind?: ContentKind;
}

export type ChangingServer = ContentServer & { readonly kind: ContentKind };

export async function findServer(serverId: string): Promise<ContentServer> {
  const record = await getServerRecord(serverId);
  if (!record?.serverPath) throw new FailureError('serverNotFound', { serverId });
  return { record, serverPath: record.serverPath, kind: serverKindOf(record.serverType)?.content };
}

const changes = new KeyedQueue();

/**
 * Changes the jars of a server together with its record. One change comes after another, so that nobody meets a jar of
 * which the record does not know yet. Downloads are not to wait in here.
 */
export async function changingJars<Value>(
  serverId: string,
  change: (server: ChangingServer) => Promise<Value>,
): Promise<Value> {
  return changes.run(serverId, async () => {
    const { kind, ...server } = await findServer(serverId);
    if (!kind) throw new Error(`${server.record.name} runs neither mods nor plugins`);
    return change({ ...server, kind });
  });
}

/** An archive that is being written would miss a jar that goes, and a folder that is moved would lose one that comes. */
export async function checkFolderIsFree(server: ServerRecord): Promise<void> {
  await checkFolderTakesChanges(server);
  if (isBackupUnderWay(server.id)) throw new FailureError('serverBeingBackedUp', { server: server.name });
}
