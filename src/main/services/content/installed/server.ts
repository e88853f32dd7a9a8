import { FailureError } from '#node/failure';
import { KeyedQueue } from '#node/serial-queue';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { checkFolderTakesChanges, getServerRecord, isBackupUnderWay } from '../../servers/list';
import type { ContentKind } from './folders';

interface ContentServer {
  readonly record: ServerRecord;
  readonly serverPath: string;
  /** Undefined for servers without mods or plugins, whose players may still need mods. */
  readonly kind?: ContentKind;
}

/** A server that runs mods or plugins, whose jars are being changed. */
export type ChangingServer = ContentServer & { readonly kind: ContentKind };

/** Finds a server with its folder and its kind of content. */
export async function findContentServer(serverId: string): Promise<ContentServer> {
  const record = await getServerRecord(serverId);
  if (!record?.serverPath) throw new FailureError('serverNotFound', { serverId });
  return { record, serverPath: record.serverPath, kind: serverKindOf(record.serverType)?.content };
}

const changes = new KeyedQueue();

/**
 * Runs changes of a server's jars and record one after another, so that both always match. Do not download inside,
 * which would block other changes.
 */
export async function withJarLock<Value>(
  serverId: string,
  change: (server: ChangingServer) => Promise<Value>,
): Promise<Value> {
  return changes.run(serverId, async () => {
    const { kind, ...server } = await findContentServer(serverId);
    if (!kind) throw new Error(`${server.record.name} runs neither mods nor plugins`);
    return change({ ...server, kind });
  });
}

/** Throws during a backup, which would miss deleted jars, and during a move, which would lose new ones. */
export async function checkFolderIsFree(server: ServerRecord): Promise<void> {
  await checkFolderTakesChanges(server);
  if (isBackupUnderWay(server.id)) throw new FailureError('serverBeingBackedUp', { server: server.name });
}
