import { readdir, stat } from 'node:fs/promises';
import { isAbsolute, join, normalize } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError, failureOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import type { Desktop } from '../../../shell';
import { text } from '../../../texts';
import { checkPlaceForServer, evaluateForbiddenServerDirectory } from '../folders';

/** After this time, a slow file manager counts as successfully opened. */
const OPENED_BY_MS = 1500;

async function subfoldersOf(folder: string): Promise<string[]> {
  const names: string[] = [];
  for (const name of await readdir(folder)) {
    try {
      if ((await stat(join(folder, name))).isDirectory()) names.push(name);
    } catch (error) {
      console.warn(`Could not stat item ${name}:`, messageOf(error));
    }
  }
  return names.sort();
}

export function registerServerDirectoryHandler(desktop: Pick<Desktop, 'openPath'>): void {
  handle(IPC_CHANNELS.VALIDATE_SERVER_DIRECTORY_PATH, async (_event, path) => {
    if (typeof path !== 'string' || !path)
      return { ok: false, label: text('main.serverDirectory.invalidPath') };
    const folder = normalize(path);
    if (!isAbsolute(folder)) return { ok: false, label: text('main.serverDirectory.pathMustBeAbsolute') };
    const verdict = evaluateForbiddenServerDirectory(folder);
    if (verdict.forbidden) return { ok: false, label: verdict.label, failure: verdict.failure };
    try {
      await checkPlaceForServer(folder);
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
    return subfoldersOf(normalize(path)).catch(() => []);
  });

  handle(IPC_CHANNELS.OPEN_FOLDER, async (_event, path) => {
    const found = await stat(path).catch((error) => {
      if (codeOf(error) !== 'ENOENT') throw error;
    });
    // The desktop would run an executable file instead of opening it.
    if (!found?.isDirectory()) throw new FailureError('folderMissing', { folder: path });
    const opened = desktop.openPath(path).catch((cause) => {
      console.warn('[Servers] Could not open a folder:', messageOf(cause));
      throw new FailureError('folderNotOpened', { folder: path }, { cause });
    });
    await Promise.race([opened, abortableSleep(OPENED_BY_MS)]);
    return { success: true };
  });

  handle(IPC_CHANNELS.JOIN_PATH, (_event, ...segments) => {
    const refuse = (reason: string) => new Error(`Failed to join paths: ${reason}`);
    if (segments.length === 0) throw refuse('At least one path segment is required');
    if (!segments.every((segment) => typeof segment === 'string')) {
      throw refuse('All path segments must be strings');
    }
    return join(...segments);
  });
}
