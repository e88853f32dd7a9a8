/*
 * Keeps the local record of a linked server in step with its two backend rows. Values of the
 * `servers` row are applied to this computer, while the metadata in `multihost_servers` is synced
 * in both directions. Both syncs compare three states: the local values, the row, and the values
 * noted after the last sync, which show the side that has changed. Local changes go through
 * changeRecord, which also brings the folder into line. Metadata is written only if the row is
 * still the one that was read; otherwise the row is read again and the attempt repeated.
 */
import { timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { resolveMultihostSyncRelation } from '#shared/rules/last-upload';
import {
  type MultihostPrepareMetadata,
  parseJson,
  parseMultihostPrepareMetadata,
} from '#shared/rules/prepare-metadata';
import { editionOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { CacheSnapshot, CloudServerRow, MultihostServerRow } from '#shared/types/backend-rows';
import type { SelectedPlugin, ServerChange, ServerRecord } from '#shared/types/server-record';
import { followSwitches, withSwitchesOf } from '../../content/installed';
import { getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import { checkFolderTakesChanges, getServerRecord, updateServerInList } from '../../servers/list';
import { readServerProperties, updateServerProperties } from '../../servers/properties';
import { isTooOldForWorldOf, syncFolder, syncSettings } from '../../servers/running';
import { backendClient, withSupabaseRetry } from '../backend';
import { contentFilter } from '../content-filter';
import { fetchSupabaseWithCache, getSupabaseCache, updateTableCache } from '../mirror';
import { publishServers } from '../server-rows';
import {
  agreedValues,
  compare,
  mergeContent,
  NO_VALUES,
  type SettingValues,
  toComparableText,
} from './compare-settings';
import type { LinkedServer } from './local-files';
import {
  buildMultihostPrepareMetadataFromLocalServer,
  changeOfMetadata,
  encodeMultihostPrepareMetadata,
  listIn,
  metadataValues,
} from './prepare-metadata';
import { noteReceivedMods } from './received-names';
import { SettingsNote } from './settings-note';
import { changesOfRow, type LocalSettings, MIRRORED_COLUMNS } from './shared-record';

/** Hosts change the same row, so a write may need several attempts. */
const MAX_ATTEMPTS = 10;
/** Mods may be large. The next start of the server downloads the missing ones. */
const CONTENT_TIMEOUT_MS = 10 * 60_000;

/** Reads a row again. Live changes that arrive before the answer are newer, so the mirror has the newest row. */
async function readRow<Table extends 'servers' | 'multihost_servers'>(
  table: Table,
  cloudServerId: string,
): Promise<CacheSnapshot[Table][number] | undefined> {
  const filters = [{ column: 'id', operator: 'eq', value: cloudServerId }] as const;
  const { fetchedEntries } = await fetchSupabaseWithCache({ query: { table, filters } });
  // Without an entry the row is gone or hidden from this user. Undefined then ends the work of the
  // callers, even if the mirror still holds a copy.
  if (fetchedEntries.length === 0) return undefined;
  return getSupabaseCache()[table].find(({ id }) => id === cloudServerId);
}

/**
 * A missing, unreadable or blank server.properties gives undefined instead of an empty set, so a
 * lost file can be told apart from a file without entries.
 */
async function readLocalSettings(
  { id, serverPath }: LinkedServer,
  server: ServerRecord,
): Promise<LocalSettings> {
  const text = await readServerProperties(serverPath).catch(() => '');
  return {
    server: { ...server, id },
    properties:
      text.trim() === '' ? undefined : parseServerPropertiesRobust(text, server.serverType).properties,
    publicName: (name) => contentFilter.sanitizeServerName(name),
  };
}

/** Updates mods and plugins in the background after a change of the record. */
async function syncManagedContent(serverId: string): Promise<void> {
  // changeRecord does not wait for this work, so errors must end here or they would become
  // unhandled rejections.
  try {
    const server = await getServerRecord(serverId);
    if (!server || server.multihostSetupPending) return;
    await checkFolderTakesChanges(server);
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    const signal = timeLimit(CONTENT_TIMEOUT_MS);
    await syncFolder(service, server, { signal, outsideMs: CONTENT_TIMEOUT_MS });
  } catch (error) {
    console.warn(
      '[Shared settings] Could not update the mods, the next start tries again:',
      messageOf(error),
    );
  }
}

/**
 * The list is updated first, then the switches of the mods, then the folder, because the later
 * steps work from the stored record. A copy that still awaits its setup gets only the new record.
 * Failures after the list update are logged and do not reach the caller, so they do not repeat the
 * comparison.
 */
async function changeRecord(server: LinkedServer, change: ServerChange): Promise<void> {
  if (Object.keys(change).length === 0) return;
  const servers = await updateServerInList(server.id, (now) => withSwitchesOf(now, change));
  const changed = servers.find(({ id }) => id === server.id);
  if (!changed || changed.multihostSetupPending) return;
  await followSwitches(server.id).catch((error) =>
    console.warn(
      '[Shared settings] Not all mods were switched, the next start tries again:',
      messageOf(error),
    ),
  );
  // Not awaited, because downloads may take up to ten minutes and would hold back the next
  // comparison of this server. A change with both mods and a version takes only this branch.
  if ('required_mods' in change || 'selectedPlugins' in change) void syncManagedContent(server.id);
  else if ('version' in change || 'serverType' in change || 'vezorivariveContentEnabled' in change) {
    await syncSettings(changed, change).catch((error) =>
      console.warn(
        `[Shared settings] ${server.name} was not updated, the next start tries again:`,
        messageOf(error),
      ),
    );
  }
}

/**
 * Leaves out a version that is older than the newest world, which is on this computer: the owner did not know yet that this
 * member has played with a newer game.
 */
async function withoutOlderVersion(server: ServerRecord, change: ServerChange): Promise<ServerChange> {
  // Only the version is dropped; the other changes are still applied. All three conditions must
  // hold: the change has a version, the local world is level with the last upload, and that
  // version is too old for the world.
  const { version, ...others } = change;
  const row = getSupabaseCache().multihost_servers.find(({ id }) => id === server.supabaseLocalServerId);
  const isNewest = resolveMultihostSyncRelation(server.lastUploaded, row?.last_uploaded) === 'synced';
  return version && isNewest && (await isTooOldForWorldOf(server, version)) ? others : change;
}

/** Applies the owner's changes in the row of the server to the local record. */
export async function syncRecord(server: LinkedServer, userId: string): Promise<void> {
  if (editionOf(server.serverType) === 'bedrock') return;
  const cloudServerId = server.supabaseLocalServerId;
  const note = new SettingsNote(server.id);
  // Reads the record and the note afresh on each call, so the second comparison below sees what
  // publishing has changed.
  const compareWith = async (row: CloudServerRow) => {
    const record = await getServerRecord(server.id);
    if (!record) return undefined;
    const localValues = await readLocalSettings(server, record);
    return changesOfRow(
      { ...row },
      (await note.read('record')) ?? NO_VALUES,
      localValues,
      // The owner's other computers have newer values than a copy that was never set up.
      row.owner === userId && !record.multihostSetupPending,
    );
  };
  const isEmpty = (changes: object) => Object.keys(changes).length === 0;

  let row = getSupabaseCache().servers.find(({ id }) => id === cloudServerId);
  let changes = row && (await compareWith(row));
  if (row?.owner === userId && changes && !(isEmpty(changes.record) && isEmpty(changes.properties))) {
    // The row may be older than the owner's latest local changes, which must be published first.
    await publishServers();
    // The first result is discarded, so only differences that remain after publishing are applied.
    // If the row has disappeared, `changes` becomes undefined and nothing is touched.
    row = await readRow('servers', cloudServerId);
    changes = row && (await compareWith(row));
  }
  if (!changes) return;
  if (!isEmpty(changes.properties)) await updateServerProperties(server, changes.properties);
  // Read again, because the record may have changed or been removed during the awaited steps
  // above.
  const record = await getServerRecord(server.id);
  if (record) {
    const { required_mods: earlierMods = [], multihostSetupPending: isNew } = record;
    // For a new copy, all mods count as received, even if the row brings no change: with mods A
    // and B the call gets [A, B] and []. An established server with A whose row now lists A and B
    // gives [A, B] and [A]; without a change it gives [] and [A].
    await noteReceivedMods(
      server.id,
      changes.record.required_mods ?? (isNew ? earlierMods : []),
      isNew ? [] : earlierMods,
    );
    // If the version was left out here, `change.version` is undefined and the current build stays.
    const change = await withoutOlderVersion(record, changes.record);
    // The build belongs to the old version.
    await changeRecord(server, change.version ? { ...change, paperBuild: undefined } : change);
  }
  // Written last. If a step above throws, the note keeps its earlier values for the next
  // comparison, which SharedSettings starts after 30 seconds.
  await note.write('record', changes.rowValues);
}

/** The part of a row that matters here. Changes of other columns need no comparison. */
export const mirroredPartOf = (row: object): string =>
  JSON.stringify(MIRRORED_COLUMNS.map((column) => (row as Readonly<Record<string, unknown>>)[column]));

const METADATA = 'metadata';

/** Returns false when another member has changed the row since it was read. */
async function writeMetadata(row: MultihostServerRow, metadata: readonly string[]): Promise<boolean> {
  // The update matches both the id and the `updated_at` that was read. If another member wrote in
  // between, no row matches, the answer is empty and the result is false. A missing client also
  // gives false, so callers must not take it as proof of a conflict.
  const client = await backendClient();
  if (!client) return false;
  const { data } = await withSupabaseRetry(() =>
    client
      .from('multihost_servers')
      .update({ metadata })
      .match({ id: row.id, updated_at: row.updated_at })
      .select('*'),
  );
  const [written] = data ?? [];
  // Puts the new `updated_at` into the mirror at once. A following write based on the old one
  // would match no row.
  if (written) updateTableCache('multihost_servers', 'UPDATE', { new: written });
  return Boolean(written);
}

/** Stores a value about a shared world for all members. */
export async function setMetadataValue(cloudServerId: string, key: string, value: string): Promise<void> {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const row = await readRow('multihost_servers', cloudServerId);
    if (!row) return;
    // Starts from the row just read and replaces one key, so the values that other members stored
    // under other keys survive.
    const metadata = new Map(parseMultihostPrepareMetadata(row.metadata)).set(key, value);
    if (await writeMetadata(row, encodeMultihostPrepareMetadata(metadata))) return;
  }
  throw new Error(`The metadata of ${cloudServerId} keeps changing`);
}

const BUILD = 'paper_build';
const PLUGINS = 'selected_plugins_json';

/** Adds the other members' new plugins to the local record, and returns the record. */
async function mergePlugins(
  server: LinkedServer,
  record: ServerRecord,
  agreed: SettingValues,
  cloudValues: MultihostPrepareMetadata,
): Promise<ServerRecord> {
  // Needs the list from the last sync to tell a new plugin from a removed one. Without it, or
  // without a readable list in the row, the record stays as it is.
  const pluginsIn = (value: unknown) => listIn(value) as readonly SelectedPlugin[] | undefined;
  const before = pluginsIn(parseJson(agreed.get(PLUGINS)));
  const row = pluginsIn(cloudValues.get(PLUGINS));
  const { selectedPlugins: own = [] } = record;
  if (!before || !row) return record;
  const selectedPlugins = mergeContent(before, own, row);
  if (toComparableText(selectedPlugins) === toComparableText(own)) return record;
  await changeRecord(server, { selectedPlugins });
  // The merged list is returned so that syncMetadata compares, and if necessary publishes, the
  // merged state.
  return { ...record, selectedPlugins };
}

/** Syncs the details for preparing the folder between the local record and the shared metadata. */
export async function syncMetadata(server: LinkedServer): Promise<void> {
  const cloudServerId = server.supabaseLocalServerId;
  const note = new SettingsNote(server.id);
  let row = getSupabaseCache().multihost_servers.find(({ id }) => id === cloudServerId);
  for (let attempt = 1; row && attempt <= MAX_ATTEMPTS; attempt++) {
    const stored = await getServerRecord(server.id);
    if (!stored) return;
    const cloudValues = parseMultihostPrepareMetadata(row.metadata);
    const notedValues = (await note.read(METADATA)) ?? NO_VALUES;
    const record = await mergePlugins(server, stored, notedValues, cloudValues);
    const localValues = buildMultihostPrepareMetadataFromLocalServer(record);
    const cloudPlugins = notedValues.has(PLUGINS) && metadataValues(cloudValues).get(PLUGINS);
    // The merge has already taken in the row's plugins, so the row counts as agreed and any
    // remaining difference is a local change. With [A] noted, [A, C] in the row and [A, B, C]
    // after the merge, the list is pushed, not overwritten.
    const agreed = cloudPlugins ? new Map(notedValues).set(PLUGINS, cloudPlugins) : notedValues;
    const changes = compare(agreed, metadataValues(localValues), metadataValues(cloudValues));
    const { version } = getSupabaseCache().servers.find(({ id }) => id === cloudServerId) ?? {};
    // Members with another version have other builds.
    const hasSameBuilds = !version || version === record.version;
    // A build is pushed only for the same version and only if there is one here, so a member
    // without a build does not delete the shared one.
    const push = [...changes.push].filter(
      (key) => key !== BUILD || (hasSameBuilds && localValues.has(BUILD)),
    );
    const apply = new Set([...changes.apply].filter((key) => key !== BUILD || hasSameBuilds));
    if (push.length && !record.multihostSetupPending) {
      // Starts from the row's values to keep keys that are not pushed. A pushed key without a
      // local value was removed here, so it is deleted.
      const newValues = new Map(cloudValues);
      for (const key of push) {
        if (localValues.has(key)) newValues.set(key, localValues.get(key));
        else newValues.delete(key);
      }
      if (!(await writeMetadata(row, encodeMultihostPrepareMetadata(newValues)))) {
        // The next attempt repeats everything with the new row, including the merge of plugins,
        // because the earlier decisions were based on old values.
        row = await readRow('multihost_servers', cloudServerId);
        continue;
      }
      // Noted before the local changes, so that a failure in changeRecord does not lose the record
      // of what was pushed.
      await note.write(
        METADATA,
        agreedValues(agreed, metadataValues(localValues), metadataValues(newValues)),
      );
    }
    await changeRecord(server, changeOfMetadata(cloudValues, apply, record));
    const changed = await getServerRecord(server.id);
    if (!changed) return;
    const now = metadataValues(buildMultihostPrepareMetadataFromLocalServer(changed));
    // The note is read again because the push may have updated it. `cloudValues` still holds the
    // row from before the push, so starting from `agreed` would lose the pushed values.
    return note.write(
      METADATA,
      agreedValues((await note.read(METADATA)) ?? agreed, now, metadataValues(cloudValues)),
    );
  }
}
