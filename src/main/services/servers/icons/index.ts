/*
 * Answers the window's requests for server icons and keeps default icons in step with the season.
 * A request to save passes the list check, then a picture is drawn, decoded or converted, and
 * writeIcon replaces the file. The current variant is shared by saving and by the seasonal update,
 * and both write through one queue. The seasonal update visits the listed servers one by one and
 * tells the window about each icon it has replaced.
 */
import { readFile, stat } from 'node:fs/promises';
import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerType, StoredServer } from '#shared/types/server-record';
import { handle, handlePlain } from '../../../channels';
import { sendToRenderer } from '../../app/broadcast';
import { type IconVariant, onSeasonalIconChange } from '../../app/seasonal-icon';
import { checkFolderTakesChanges, getServerListSnapshot, readServerList } from '../list';
import { defaultIconOf, isDefaultIcon } from './default-icons';
import { getServerIconAsDataUri, readIcon, toDataUri, writeIcon } from './icon-file';
import { toIconFile } from './icon-picture';
import { saveTemporaryPicture } from './temporary-picture';

const LARGEST_PICTURE = 16 * 1024 * 1024;

let currentSeasonalServerIconVariant: IconVariant = 'default';

/** Prevents other writes between checking and replacing an icon. */
const writes = new SerialQueue();

/** Whether a path could lead outside the server's folder. */
const mayLeadOutside = (folder: string): boolean => /\.\.|~/.test(folder);

/** Saves the default icon for the server type and season, or the given picture. */
export async function saveDefaultServerIcon(
  folder: string,
  serverType: ServerType | undefined,
  picture?: Buffer,
): Promise<void> {
  const icon = picture ?? defaultIconOf(serverType, currentSeasonalServerIconVariant);
  await writes.run(() => writeIcon(folder, icon));
}

/** Converts and saves a picture that the user has chosen. */
async function saveServerIcon(picturePath: string, folder: string): Promise<Buffer> {
  // A failed stat becomes undefined, so a missing file and a folder end in the same error. The
  // size is checked before the file is read into memory; toIconFile limits the side lengths
  // separately.
  const picture = await stat(picturePath).catch(() => undefined);
  if (!picture?.isFile()) throw new Error('Input image does not exist or is not a file');
  if (picture.size > LARGEST_PICTURE) throw new Error('The picture is too large');
  const icon = toIconFile(await readFile(picturePath));
  // Only the write is queued. Reading and converting the picture happen before it and do not hold
  // up other icons.
  await writes.run(() => writeIcon(folder, icon));
  return icon;
}

/** Updates a default icon to the season. Custom icons stay unchanged. */
async function followSeason({ id, name, icon: chosen, serverPath, serverType }: StoredServer): Promise<void> {
  if (chosen?.trim() || !serverPath || mayLeadOutside(serverPath)) return;
  // Kept for the whole task, so the icon and the log message agree even if the season changes
  // during the waits below.
  const variant = currentSeasonalServerIconVariant;
  const [icon, seasonalIcon] = [await readIcon(serverPath), defaultIconOf(serverType, variant)];
  // Leaves a server without an icon as it is, skips one that is already up to date, and compares
  // with all other default icons only after that.
  if (!icon || icon.equals(seasonalIcon) || !(await isDefaultIcon(icon))) return;
  // This already runs inside the writes queue. Queueing the write again and waiting for it would
  // make the task wait for itself.
  await writeIcon(serverPath, seasonalIcon);
  sendToRenderer(IPC_CHANNELS.SERVER_ICON_CHANGED, { serverId: id });
  console.log(`[serverIconHandlers] Updated default server-icon.png for "${name}" to variant: ${variant}`);
}

/** Updates the default icons of all servers to the season. */
export async function syncSeasonalDefaultServerIcons(variant: IconVariant): Promise<void> {
  // Set before the first wait, so a default icon saved while the loop is still running already
  // gets the new season.
  currentSeasonalServerIconVariant = variant;
  // Each server is a queue entry of its own, so saves from the window can come in between, and a
  // failure in one folder does not stop the rest.
  for (const server of await readServerList()) {
    await writes
      .run(() => followSeason(server))
      .catch((error) =>
        console.warn(`[Server icons] The icon of ${server.name} was not updated:`, messageOf(error)),
      );
  }
}

/** Finds the server of a folder, because the window may access only icons of listed servers. */
const serverIn = (folder: string): StoredServer | undefined =>
  getServerListSnapshot().find(({ serverPath }) => serverPath === folder);

/**
 * Returns the listed server, so that callers take its type from the list and not from the window.
 */
async function checkIconMayChange(folder: string): Promise<StoredServer> {
  if (!folder) throw new Error('Server directory is required');
  const server = serverIn(folder);
  if (!server) throw new Error('Invalid server directory path');
  await checkFolderTakesChanges(server);
  return server;
}

export function registerServerIconHandlers(): void {
  // An unlisted folder gives null, the same answer as a missing icon.
  handle(IPC_CHANNELS.GET_SERVER_ICON_AS_DATA_URI, (_event, folder) =>
    !mayLeadOutside(folder) && serverIn(folder) ? getServerIconAsDataUri(folder) : null,
  );
  handlePlain(IPC_CHANNELS.SAVE_DEFAULT_SERVER_ICON, async (_event, folder, base64) => {
    if (mayLeadOutside(folder)) throw new Error('Invalid server directory path');
    const { serverType } = await checkIconMayChange(folder);
    // Without picture data, the default icon for the server's type is saved.
    const picture = base64 ? Buffer.from(base64, 'base64') : undefined;
    await saveDefaultServerIcon(folder, serverType, picture);
  });
  // Relies on the exact match with a listed server's path, so a server in a folder such as
  // "~Lobby~" can get a chosen picture.
  handlePlain(IPC_CHANNELS.SAVE_SERVER_ICON, async (_event, { inputImagePath, serverDirectory }) => {
    await checkIconMayChange(serverDirectory);
    return { iconDataUri: toDataUri(await saveServerIcon(inputImagePath, serverDirectory)) };
  });
  handle(IPC_CHANNELS.SAVE_TEMP_FILE, (_event, picture) => saveTemporaryPicture(picture));
  onSeasonalIconChange(syncSeasonalDefaultServerIcons);
}
