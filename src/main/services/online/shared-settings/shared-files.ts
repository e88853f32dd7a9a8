import { exists } from '#node/paths';
import { checkFolderNotLocked } from '../../servers/list';
import { getSupabaseCache } from '../mirror';
import { applyToSharedFile, isKeptByGame, type LinkedServer, readSharedFile } from './local-files';
import { SettingsNote } from './notes';
import type { PropertiesRows } from './rows';
import { agreement, compare, NOTHING_SAID, type Said } from './rule';
import {
  CONFIG_KEYS,
  type ConfigKey,
  normalizeRemotePropertiesValueToText,
  rowSays,
  SERVER_CONFIG_FILES,
} from './texts';

/** Others change the same row, but not without end. */
const MOST_ATTEMPTS = 10;

export function isOwner(cloudServerId: string): boolean {
  const { user, servers } = getSupabaseCache();
  return servers.some(({ id, owner }) => id === cloudServerId && owner === user?.id);
}

/** A game takes people on and off its lists. What it writes beside their names is its own, and replaces what the row says. */
const asOfGame = (local: Said, row: Said): Said =>
  new Map([...local].map(([name, said]) => [name, row.get(name) ?? said]));

/**
 * Makes the settings files of a server and their rows say the same. Answers false when the files are being written at
 * this moment.
 */
export async function bringFiles(server: LinkedServer, rows: PropertiesRows): Promise<boolean> {
  checkFolderNotLocked(server);
  if (!(await exists(server.serverPath))) return true;
  const settings = await readSharedFile(server, 'server.properties');
  if (settings === undefined) return false;
  // A folder that is new, or whose drive is away, says nothing about what the members want.
  const isNew = settings === '' || server.multihostSetupPending === true;
  const note = new SettingsNote(server.id);
  if (isNew) await note.startAnew(CONFIG_KEYS);
  const failures: unknown[] = [];
  for (const key of CONFIG_KEYS) {
    await bringFile({ server, key, rows, note, isNew }).catch((error) => failures.push(error));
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
    const isLost = text === '' || rowText.trim() === '' || !said;
    // The rows were made of the owner's files: whatever differs on that computer was changed since.
    const first = isOwner(cloudServerId) && said ? said : NOTHING_SAID;
    const agreed = isLost ? NOTHING_SAID : ((await note.read(key)) ?? first);
    const deeds = compare(agreed, local, said ?? NOTHING_SAID);

    if (deeds.push.size && !isNew) {
      const isWritten = await rows.write(row, form.take(text, rowText, deeds.push));
      if (!isWritten) {
        if ((await rows.read(cloudServerId)) === 0) return;
        continue;
      }
    }
    const written = deeds.apply.size
      ? await applyToSharedFile(server, key, { text, rowText, names: deeds.apply })
      : text;
    if (isNew) return;
    // Whatever is changed from here on is a change, also when nobody can be told of it for a while.
    const here = form.read(written) ?? local;
    const newText = normalizeRemotePropertiesValueToText(rows.get(cloudServerId, key)?.property_value);
    const there = rowSays(key, newText) ?? NOTHING_SAID;
    return note.write(
      key,
      agreement(agreed, isKeptByGame(server, key) ? asOfGame(here, there) : here, there),
    );
  }
  throw new Error(`${key} of ${server.name} is changed all the time, or may not be changed`);
}
