import { exists } from '#node/paths';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { checkFolderNotLocked } from '../../servers/list';
import { getSupabaseCache } from '../mirror';
import { agreedValues, compare, NO_VALUES, type SettingValues } from './compare-settings';
import { applyToSharedFile, isWrittenByGame, type LinkedServer, readSharedFile } from './local-files';
import type { PropertiesRows } from './properties-rows';
import { noteReceivedWorldName } from './received-names';
import {
  CONFIG_KEYS,
  type ConfigKey,
  normalizeRemotePropertiesValueToText,
  SERVER_CONFIG_FILES,
  valuesOfRow,
} from './settings-files';
import { SettingsNote } from './settings-note';

/** Other members may change the same row at the same time. */
const MAX_ATTEMPTS = 10;

export function isOwner(cloudServerId: string): boolean {
  const { user, servers } = getSupabaseCache();
  return servers.some(({ id, owner }) => id === cloudServerId && owner === user?.id);
}

/** A running game adds its own details to the players on its lists. For players on both lists, the row's details count. */
const withRowDetails = (local: SettingValues, row: SettingValues): SettingValues =>
  new Map([...local].map(([name, value]) => [name, row.get(name) ?? value]));

/** Syncs the settings files of a server with their rows. Returns false when the files are being written at this moment. */
export async function syncFiles(server: LinkedServer, rows: PropertiesRows): Promise<boolean> {
  checkFolderNotLocked(server);
  if (!(await exists(server.serverPath))) return true;
  const settings = await readSharedFile(server, 'server.properties');
  if (settings === undefined) return false;
  // A new folder, or one on a disconnected drive, must not change the shared settings.
  const isNew = settings === '' || server.multihostSetupPending === true;
  const note = new SettingsNote(server.id);
  if (isNew) await note.reset(CONFIG_KEYS);
  const failures: unknown[] = [];
  for (const key of CONFIG_KEYS) {
    await syncFile({ server, key, rows, note, isNew }).catch((error) => failures.push(error));
  }
  if (failures.length) throw failures[0];
  return true;
}

interface FileOfServer {
  readonly server: LinkedServer;
  readonly key: ConfigKey;
  readonly rows: PropertiesRows;
  readonly note: SettingsNote;
  readonly isNew: boolean;
}

async function syncFile({ server, key, rows, note, isNew }: FileOfServer): Promise<void> {
  const { form } = SERVER_CONFIG_FILES[key];
  const { supabaseLocalServerId: cloudServerId, serverType } = server;
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const row = rows.get(cloudServerId, key);
    const text = await readSharedFile(server, key);
    const local = text === '' ? NO_VALUES : text && form.read(text, serverType);
    if (!row || text === undefined || !local) return;
    const rowText = normalizeRemotePropertiesValueToText(row.property_value);
    const rowValues = valuesOfRow(key, rowText, serverType);
    // An empty or damaged side is a loss, not a wish to delete the entries.
    const isLost = text === '' || rowText.trim() === '' || !rowValues;
    // The rows were created from the owner's files, so differences on that computer are newer changes.
    const first = isOwner(cloudServerId) && rowValues ? rowValues : NO_VALUES;
    const agreed = isLost ? NO_VALUES : ((await note.read(key)) ?? first);
    const actions = compare(agreed, local, rowValues ?? NO_VALUES);

    if (actions.push.size && !isNew) {
      const isWritten = await rows.write(row, form.copyEntries(text, rowText, actions.push, serverType));
      if (!isWritten) {
        if ((await rows.read(cloudServerId)) === 0) return;
        continue;
      }
    }
    if (key === 'server.properties' && actions.apply.has('level-name')) {
      await noteReceivedWorldName(server.id, levelNameOf(parseServerPropertiesRobust(rowText, serverType)));
    }
    const written = actions.apply.size
      ? await applyToSharedFile(server, key, { text, rowText, names: actions.apply })
      : text;
    if (isNew) return;
    // Records the common values, so that later changes are recognised even after an offline period.
    const localValues = form.read(written, serverType) ?? local;
    const newText = normalizeRemotePropertiesValueToText(rows.get(cloudServerId, key)?.property_value);
    const cloudValues = valuesOfRow(key, newText, serverType) ?? NO_VALUES;
    return note.write(
      key,
      agreedValues(
        agreed,
        isWrittenByGame(server, key) ? withRowDetails(localValues, cloudValues) : localValues,
        cloudValues,
      ),
    );
  }
  throw new Error(`${key} of ${server.name} keeps changing, or the user may not change it`);
}
