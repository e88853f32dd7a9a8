import { isModpackRow } from '#shared/rules/installed-content';
import type { RequiredModRow } from '#shared/types/server-record';
import { SettingsNote } from './settings-note';

/*
 * Settings reach the other members at once, but files only with the next upload of the world. Until then, a setting can
 * name a world or a mod that only the member who changed it has.
 */

const WORLD = 'received world';
const LEVEL_NAME = 'level-name';
const MODS = 'received mods';

/** Called before another member's `level-name` is applied. */
export const noteReceivedWorldName = (serverId: string, name: string): Promise<void> =>
  new SettingsNote(serverId).write(WORLD, new Map([[LEVEL_NAME, name]]));

/** The last `level-name` that came from another member. */
export const receivedWorldName = async (serverId: string): Promise<string | undefined> =>
  (await new SettingsNote(serverId).read(WORLD))?.get(LEVEL_NAME);

/** Called before another member's list of mods is applied. `earlierRows`: the mods that this computer already has. */
export async function noteReceivedMods(
  serverId: string,
  received: readonly RequiredModRow[],
  earlierRows: readonly RequiredModRow[],
): Promise<void> {
  const knownFiles = new Set(earlierRows.map(({ fileName }) => fileName));
  const own = received.filter(
    (row) => row.source === 'local' && !isModpackRow(row) && !knownFiles.has(row.fileName),
  );
  if (own.length === 0) return;
  const note = new SettingsNote(serverId);
  const added = own.map(({ fileName, name }) => [fileName, name] as const);
  await note.write(MODS, new Map([...((await note.read(MODS)) ?? []), ...added]));
}

/**
 * Returns the names of received mods whose files have never been uploaded. `isUploaded` gets the name of a file. A mod that
 * was uploaded once is no longer listed, even if its file is deleted later.
 */
export async function modsNeverUploaded(
  serverId: string,
  isUploaded: (fileName: string) => boolean,
): Promise<readonly string[]> {
  const note = new SettingsNote(serverId);
  const received = await note.read(MODS);
  if (!received) return [];
  const waiting = new Map([...received].filter(([fileName]) => !isUploaded(fileName)));
  await note.write(MODS, waiting);
  return [...waiting.values()];
}
