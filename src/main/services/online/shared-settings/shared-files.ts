import { exists } from '#node/places';
import { checkFolderNotHeld } from '../../servers/list';
import { applyToSharedFile, isKeptByGame, type LinkedServer, readSharedFile } from './local-files';
import { SettingsNote } from './notes';
import type { PropertiesRows } from './rows';
import { agreement, compare, type Deeds, NOTHING_SAID } from './rule';
import {
  CONFIG_KEYS,
  type ConfigKey,
  normalizeRemotePropertiesValueToText,
  rowSays,
  SERVER_CONFIG_FILES,
} from './texts';

/** Others change the same row, but not without end. */
const MOST_ATTEMPTS = 10;

/** A game takes people on and off its lists. What it writes beside their names is its own. */
function withGame({ push, apply }: Deeds, isOnBoth: (name: string) => boolean): Deeds {
  const stays = [...apply].filter(isOnBoth);
  return { push: new Set([...push, ...stays]), apply: new Set([...apply].filter((name) => !isOnBoth(name))) };
}

/**
 * Makes the settings files of a server and their rows say the same. A file that this computer changes is heard of once
 * more when it is written; only then both sides count as agreed.
 */
export async function bringFiles(server: LinkedServer, rows: PropertiesRows): Promise<void> {
  checkFolderNotHeld(server);
  if (!(await exists(server.serverPath))) return;
  const settings = await readSharedFile(server, 'server.properties');
  if (settings === undefined) return;
  // A folder that is new, or whose drive is away, says nothing about what the members want.
  const isNew = settings === '' || server.multihostSetupPending === true;
  const note = new SettingsNote(server.id);
  if (isNew) await note.forget();
  const failures: unknown[] = [];
  for (const key of CONFIG_KEYS) {
    await bringFile({ server, key, rows, note, isNew }).catch((error) => failures.push(error));
  }
  if (failures.length) throw failures[0];
}

interface FileOfServer {
  readonly server: LinkedServer;
  readonly key: ConfigKey;
  readonly rows: PropertiesRows;
  readonly note: SettingsNote;
  readonly isNew: boolean;
}

async function bringFile({ server, key, rows, note, isNew }: FileOfServer): Promise<void> {
  const { form } = SERVER_CONFIG_FILES[key];
  const cloudServerId = server.supabaseLocalServerId;
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
    const row = rows.get(cloudServerId, key);
    const text = await readSharedFile(server, key);
    const local = text === '' ? NOTHING_SAID : text && form.read(text);
    if (!row || text === undefined || !local) return;
    const rowText = normalizeRemotePropertiesValueToText(row.property_value);
    const said = rowSays(key, rowText);
    // What was lost on one side was not deleted there.
    const agreed = text === '' || rowText.trim() === '' || !said ? NOTHING_SAID : await note.read(key);
    const wanted = said ?? NOTHING_SAID;
    const found = compare(agreed, local, wanted);
    const deeds = isKeptByGame(server, key)
      ? withGame(found, (name) => local.has(name) && wanted.has(name))
      : found;

    if (deeds.push.size && !isNew) {
      const isWritten = await rows.write(row, form.take(text, rowText, deeds.push));
      if (!isWritten) {
        if ((await rows.read(cloudServerId)) === 0) return;
        continue;
      }
    }
    if (deeds.apply.size) await applyToSharedFile(server, key, { text, rowText, names: deeds.apply });
    if (isNew) return;
    const now = normalizeRemotePropertiesValueToText(rows.get(cloudServerId, key)?.property_value);
    return note.write(key, agreement(agreed, local, rowSays(key, now) ?? NOTHING_SAID));
  }
  throw new Error(`${key} of ${server.name} is changed all the time, or may not be changed`);
}
