/*
 * Keeps the local record of a linked server in step with its `servers` and `multihost_servers`
 * rows. Each pass starts from the cached row and compares it with the record and with the
 * `SettingsNote` of what both sides last agreed on. What has to change here goes through
 * `changeRecord`, which saves it first and then adapts the server's folder or settings. The note
 * is written after the changes, so a pass that fails midway compares the same differences again
 * next time. Metadata also travels the other way, and a write to its row succeeds only if the row
 * is still the one that was read.
 */
import { messageOf } from '#node/errors';
import { parseMultihostPrepareMetadata } from '#shared/rules/prepare-metadata';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { CloudServerRow, MultihostServerRow } from '#shared/types/backend-rows';
import type { ServerChange, ServerRecord } from '#shared/types/server-record';
import { getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import { checkFolderTakesChanges, getServerRecord, updateServerInList } from '../../servers/list';
import { readServerProperties, updateServerProperties } from '../../servers/properties';
import { syncFolder, syncSettings } from '../../servers/running';
import { backendClient, withSupabaseRetry } from '../backend';
import { contentFilter } from '../content-filter';
import { getSupabaseCache, mergeFetchedDataIntoCache } from '../mirror';
import { publishServers } from '../server-rows';
import type { LinkedServer } from './local-files';
import { SettingsNote } from './notes';
import {
  buildMultihostPrepareMetadataFromLocalServer,
  changeOfMetadata,
  encodeMultihostPrepareMetadata,
  saidBy,
} from './prepare-metadata';
import { agreement, compare, NOTHING_SAID } from './rule';
import { changesOfRow, type Here, MIRRORED_COLUMNS } from './shared-record';

/** The role of the host changes the same row. */
const MOST_ATTEMPTS = 10;
/** Mods may be large; whatever is missing is fetched before the next start. */
const LONGEST_CONTENT_MS = 10 * 60_000;

/**
 * Undefined means either that there is no such row or that there is no backend client. A row that
 * is found also goes into the cache, where `bringRecord` and `bringMetadata` look first.
 */
async function readRow<Row>(table: string, cloudServerId: string): Promise<Row | undefined> {
  const client = await backendClient();
  const read = () => client?.from(table).select('*').eq('id', cloudServerId).maybeSingle();
  const { data } = (await withSupabaseRetry(async () => read())) ?? {};
  if (data) mergeFetchedDataIntoCache(table, [data]);
  return data ?? undefined;
}

async function lookHere({ id, serverPath }: LinkedServer, server: ServerRecord): Promise<Here> {
  // An unreadable file counts as an empty one. Both give undefined `properties`, not an empty set
  // of them.
  const text = await readServerProperties(serverPath).catch(() => '');
  return {
    server: { ...server, id },
    properties: text.trim() === '' ? undefined : parseServerPropertiesRobust(text).properties,
    shownName: (name) => contentFilter.sanitizeServerName(name),
  };
}

/** Brings the mods and plugins of a folder in line with a changed record, while the player does something else. */
async function syncManagedContent(serverId: string): Promise<void> {
  // `changeRecord` does not wait for this work, so every error has to end here; otherwise it would
  // become an unhandled rejection.
  try {
    // Read again, because the record may have changed or gone since the caller saved it.
    const server = await getServerRecord(serverId);
    if (!server || server.multihostSetupPending) return;
    await checkFolderTakesChanges(server);
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    const signal = AbortSignal.timeout(LONGEST_CONTENT_MS);
    await syncFolder(service, server, { signal, outsideMs: LONGEST_CONTENT_MS });
  } catch (error) {
    console.warn('[Shared settings] The mods wait for the next start:', messageOf(error));
  }
}

/**
 * Saves the change even while the setup of the server is pending, but leaves the folder alone
 * until then. An empty change returns before the list is touched.
 */
async function changeRecord(server: LinkedServer, change: ServerChange): Promise<void> {
  if (Object.keys(change).length === 0) return;
  const servers = await updateServerInList(server.id, change);
  const changed = servers.find(({ id }) => id === server.id);
  if (!changed || changed.multihostSetupPending) return;
  // A change of mods or plugins takes only this branch, even if the version changes with it.
  if ('required_mods' in change || 'selectedPlugins' in change) void syncManagedContent(server.id);
  else if ('version' in change || 'serverType' in change || 'vezorivariveContentEnabled' in change) {
    await syncSettings(changed, change).catch((error) =>
      console.warn(`[Shared settings] ${server.name}:`, messageOf(error)),
    );
  }
}

/** Takes over what the owner says of the server in its row. */
export async function bringRecord(server: LinkedServer, userId: string): Promise<void> {
  if (server.serverType === 'bedrock') return;
  const cloudServerId = server.supabaseLocalServerId;
  const note = new SettingsNote(server.id);
  const compareWith = async (row: CloudServerRow) => {
    const record = await getServerRecord(server.id);
    if (!record) return undefined;
    const here = await lookHere(server, record);
    return changesOfRow({ ...row }, (await note.read('record')) ?? NOTHING_SAID, here, row.owner === userId);
  };
  const isEmpty = (changes: object) => Object.keys(changes).length === 0;

  let row = getSupabaseCache().servers.find(({ id }) => id === cloudServerId);
  let found = row && (await compareWith(row));
  // Only the owner publishes, and only if the row would change something here. The comparison is
  // then repeated with the fresh row, so the first result is dropped.
  if (row?.owner === userId && found && !(isEmpty(found.record) && isEmpty(found.properties))) {
    // It may be the echo of what was changed here a moment ago: first the backend learns the rest.
    await publishServers();
    row = await readRow<CloudServerRow>('servers', cloudServerId);
    found = row && (await compareWith(row));
  }
  if (!found) return;
  if (!isEmpty(found.properties)) await updateServerProperties(server, found.properties);
  await changeRecord(server, found.record);
  // Comes last: if saving the properties or the record throws, the old note stays and the
  // difference is found again.
  await note.write('record', found.said);
}

/** What a change of the row has to touch to concern this computer. */
export const concernsRecord = (row: object): string =>
  JSON.stringify(MIRRORED_COLUMNS.map((column) => (row as Readonly<Record<string, unknown>>)[column]));

const METADATA = 'metadata';

/** Answers whether it was written: others may have changed the row since it was read. */
async function writeMetadata(row: MultihostServerRow, metadata: readonly string[]): Promise<boolean> {
  const client = await backendClient();
  if (!client) return false;
  // Matching `updated_at` makes this a conditional write. If the row has changed since, no row
  // matches, `data` is empty and the answer is false.
  const { data } = await withSupabaseRetry(() =>
    client
      .from('multihost_servers')
      .update({ metadata })
      .match({ id: row.id, updated_at: row.updated_at })
      .select('*'),
  );
  // The cache needs the new `updated_at`, or the next write based on the cached row would match
  // nothing.
  if (data?.length) mergeFetchedDataIntoCache('multihost_servers', data);
  return Boolean(data?.length);
}

/** Writes down something about a shared world that every member can read. */
export async function noteInMetadata(cloudServerId: string, key: string, value: string): Promise<void> {
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
    // Each attempt reads the row anew, since a refused write would fail again with the old
    // `updated_at`. Entries that others added meanwhile are kept.
    const row = await readRow<MultihostServerRow>('multihost_servers', cloudServerId);
    if (!row) return;
    const metadata = new Map(parseMultihostPrepareMetadata(row.metadata)).set(key, value);
    if (await writeMetadata(row, encodeMultihostPrepareMetadata(metadata))) return;
  }
  throw new Error(`The metadata of ${cloudServerId} keeps changing`);
}

/** Makes the record and the metadata of the shared world say the same of how its folder is prepared. */
export async function bringMetadata(server: LinkedServer): Promise<void> {
  const cloudServerId = server.supabaseLocalServerId;
  const note = new SettingsNote(server.id);
  let row = getSupabaseCache().multihost_servers.find(({ id }) => id === cloudServerId);
  for (let attempt = 1; row && attempt <= MOST_ATTEMPTS; attempt++) {
    const record = await getServerRecord(server.id);
    if (!record) return;
    const here = buildMultihostPrepareMetadataFromLocalServer(record);
    const there = parseMultihostPrepareMetadata(row.metadata);
    // Without a note, a key that only this computer has is pushed, and where both sides differ the
    // row wins.
    const agreed = (await note.read(METADATA)) ?? NOTHING_SAID;
    const { push, apply } = compare(agreed, saidBy(here), saidBy(there));
    // While the setup is pending, nothing is pushed from the record, but values of the row are
    // still applied.
    if (push.size && !record.multihostSetupPending) {
      const wanted = new Map(there);
      // Starts from the row's entries, so keys outside `push` keep their values. A key that is
      // missing here is removed from the row.
      for (const key of push) {
        if (here.has(key)) wanted.set(key, here.get(key));
        else wanted.delete(key);
      }
      if (!(await writeMetadata(row, encodeMultihostPrepareMetadata(wanted)))) {
        // The next round compares with the fresh row, so a key can move from `push` to `apply`. If
        // the row is gone, the loop ends.
        row = await readRow<MultihostServerRow>('multihost_servers', cloudServerId);
        continue;
      }
      await note.write(METADATA, agreement(agreed, saidBy(here), saidBy(wanted)));
    }
    await changeRecord(server, changeOfMetadata(there, apply, record));
    // Read again, because an invalid value in the row changes nothing here and must not be noted
    // as agreed.
    const changed = await getServerRecord(server.id);
    if (!changed || changed.multihostSetupPending) return;
    const now = saidBy(buildMultihostPrepareMetadataFromLocalServer(changed));
    // `there` is still the row from before the push, so the note is read again. With "100" agreed
    // and in the row and "101" here, the push notes "101"; now "101" and "100" differ, and the
    // noted "101" stays. The older `agreed` would bring back "100", and the next local change
    // would then lose to the row.
    return note.write(METADATA, agreement((await note.read(METADATA)) ?? agreed, now, saidBy(there)));
  }
}
