/*
 * Finds the logs and crash reports of a server and sorts them for a list. All places are searched
 * at once, and a folder or file that can't be read is left out instead of failing the whole list.
 */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import type { LogCategory, ServerLogFile } from '#shared/types/contract/servers/logs';

interface Place {
  /** The path in the server's folder; empty for the folder itself. */
  readonly folder: string;
  readonly names: RegExp;
  readonly category: LogCategory;
}

/**
 * `placesOf` in `reading.ts` searches these same folders, so a new place must be added there too,
 * or its files would be listed but not found.
 */
const PLACES: readonly Place[] = [
  { folder: 'logs', names: /\.log(?:\.gz)?$/, category: 'log' },
  { folder: 'crash-reports', names: /\.(?:txt|log)$/, category: 'crash-report' },
  // Crashes of Java itself.
  { folder: '', names: /^hs_err_.*\.log$/, category: 'crash-report' },
];

async function look(serverPath: string, { folder, names, category }: Place): Promise<ServerLogFile[]> {
  const place = join(serverPath, folder);
  const entries = await readdir(place, { withFileTypes: true }).catch(() => []);
  const logEntries = entries.filter((entry) => entry.isFile() && names.test(entry.name));
  const files = await Promise.all(
    logEntries.map(async ({ name }): Promise<ServerLogFile | undefined> => {
      const path = join(place, name);
      try {
        const { size, mtimeMs } = await stat(path);
        const isCurrent = category === 'log' && name === 'latest.log';
        const isCompressed = name.endsWith('.gz');
        return { name, path, sizeBytes: size, modifiedTime: mtimeMs, isCurrent, isCompressed, category };
      } catch (error) {
        // A file can disappear between `readdir` and `stat`, for example when the game replaces
        // its logs.
        console.debug(`[ServerLogs] ${path} could not be read:`, messageOf(error));
        return undefined;
      }
    }),
  );
  return files.filter((file) => file !== undefined);
}

/** The logs and crash reports of a server: the current log, then the others from newest to oldest. */
export async function listServerLogFiles(serverPath: string): Promise<readonly ServerLogFile[]> {
  const files = (await Promise.all(PLACES.map((place) => look(serverPath, place)))).flat();
  // If only `b` is current, 1 - 0 puts it first, even if older. Otherwise the difference is 0, and
  // the later time decides.
  return files.sort((a, b) => Number(b.isCurrent) - Number(a.isCurrent) || b.modifiedTime - a.modifiedTime);
}
