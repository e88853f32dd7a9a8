/*
 * Answers the window's requests about folders: whether a server may be placed in one, which
 * subfolders it has, opening it on the desktop, and joining path segments. The arguments come from
 * the window, so the handlers check them before use. An unsuitable place is returned as a result
 * with a label to show, whereas opening and joining throw.
 */
import { readdir } from 'node:fs/promises';
import { isAbsolute, join, normalize } from 'node:path';
import { abortableSleep, TimeoutError } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, failureOf } from '#node/failure';
import { checkFolderExists } from '#node/folders/folder-state';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import type { Desktop } from '../../../shell';
import { text } from '../../../texts';
import { checkPlaceForServer, evaluateForbiddenServerDirectory } from '../folders';

/** After this time, a slow file manager counts as successfully opened. */
const OPENED_BY_MS = 1500;

/** Links count without a look at their targets, which may be on a drive that does not respond. */
async function subfoldersOf(folder: string): Promise<readonly string[]> {
  // The limit keeps a drive that does not respond from blocking the request for good.
  const entries = await withFolderTimeout(folder, () => readdir(folder, { withFileTypes: true }));
  return entries
    .filter((entry) => entry.isDirectory() || entry.isSymbolicLink())
    .map(({ name }) => name)
    .sort();
}

export function registerServerDirectoryHandler(desktop: Pick<Desktop, 'openPath'>): void {
  handle(IPC_CHANNELS.VALIDATE_SERVER_DIRECTORY_PATH, async (_event, path, serverType) => {
    if (typeof path !== 'string' || !path)
      return { ok: false, label: text('main.serverDirectory.invalidPath') };
    // Normalizing first lets the later checks see the folder that is really meant: "/srv/a/../b"
    // becomes "/srv/b".
    const folder = normalize(path);
    if (!isAbsolute(folder)) return { ok: false, label: text('main.serverDirectory.pathMustBeAbsolute') };
    const verdict = evaluateForbiddenServerDirectory(folder);
    if (verdict.forbidden) return { ok: false, label: verdict.label, failure: verdict.failure };
    try {
      await checkPlaceForServer(folder, serverType);
      return { ok: true };
    } catch (error) {
      return { ok: false, label: messageOf(error), failure: failureOf(error) };
    }
  });

  handle(IPC_CHANNELS.GET_EXISTING_SERVERS, async (_event, path) => {
    if (typeof path !== 'string' || !isAbsolute(path)) {
      console.warn('Invalid directory path provided:', path);
      return [];
    }
    return subfoldersOf(normalize(path)).catch((error) => {
      // A timeout is passed on, since an empty list would claim that the folder has no subfolders.
      // Other errors, such as a missing folder, do count as an empty list.
      if (error instanceof TimeoutError) throw error;
      return [];
    });
  });

  handle(IPC_CHANNELS.OPEN_FOLDER, async (_event, path) => {
    await checkFolderExists(path); // the desktop would run an executable file instead of opening it
    const opened = desktop.openPath(path).catch((cause) => {
      console.warn('[Servers] Could not open a folder:', messageOf(cause));
      throw new FailureError('folderNotOpened', { folder: path }, { cause });
    });
    // A failure after 1 second reaches the caller. One after 2 seconds is only logged, because the
    // race has already been won by the sleep and success was returned.
    await Promise.race([opened, abortableSleep(OPENED_BY_MS)]);
    return { success: true };
  });

  handle(IPC_CHANNELS.JOIN_PATH, (_event, ...segments) => {
    const refuse = (reason: string) => new Error(`Failed to join paths: ${reason}`);
    // Without this check, `join()` would return "." for no segments, which looks like a valid
    // path.
    if (segments.length === 0) throw refuse('At least one path segment is required');
    if (!segments.every((segment) => typeof segment === 'string')) {
      throw refuse('All path segments must be strings');
    }
    return join(...segments);
  });
}
