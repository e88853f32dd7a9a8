import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { codeOf, messageOf } from '#node/errors';
import { decodeLog } from '#node/game-text';
import type { LogCategory, LogText } from '#shared/types/contract/servers/logs';
import type { PlainResult } from '#shared/types/result';

const MAX_LOG_READ_BYTES = 10 * 1024 * 1024;

const LINE_BREAK = 10;

/** The folders to search for a log file, and the error message for an invalid name. */
function placesOf(fileName: string, category: LogCategory) {
  if (fileName.startsWith('hs_err_')) return { folders: [''], invalid: 'Invalid fatal error file path' };
  if (category === 'crash-report' || fileName.startsWith('crash-')) {
    return { folders: ['crash-reports'], invalid: 'Invalid crash report file path' };
  }
  return { folders: ['logs', 'crash-reports'], invalid: 'Invalid log file path' };
}

/** Whether a name has no path parts, which could lead out of the folder. */
const isFileName = (name: string): boolean => !/[/\\:\0]/.test(name) && name !== '.' && name !== '..';

async function findFile(folders: readonly string[]): Promise<{ path: string; size: number } | undefined> {
  for (const path of folders) {
    try {
      const entry = await stat(path);
      if (entry.isFile()) return { path, size: entry.size };
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') throw error;
    }
  }
  return undefined;
}

/** Reads a stream and keeps only its last bytes. */
async function readEnd(source: AsyncIterable<Buffer>): Promise<{ bytes: Buffer; truncated: boolean }> {
  const chunks: Buffer[] = [];
  let size = 0;
  let truncated = false;
  for await (const chunk of source) {
    chunks.push(chunk);
    size += chunk.length;
    for (let [first] = chunks; first && size - first.length >= MAX_LOG_READ_BYTES; [first] = chunks) {
      chunks.shift();
      size -= first.length;
      truncated = true;
    }
  }
  const bytes = Buffer.concat(chunks, size);
  const excess = Math.max(0, size - MAX_LOG_READ_BYTES);
  return { bytes: bytes.subarray(excess), truncated: truncated || excess > 0 };
}

/** The end of a log file. Throws if the file does not exist. */
export async function readLogEnd(path: string): Promise<string> {
  const { size } = await stat(path);
  const start = Math.max(0, size - MAX_LOG_READ_BYTES);
  return (await readEnd(createReadStream(path, { start }))).bytes.toString('utf8');
}

/** Counts the lines and returns only the last ones. */
function lastLinesOf(bytes: Buffer, maxLines: number): { content: string; lineCount: number } {
  // Counts the text after the last line break as a line, unless it is empty.
  let lineCount = bytes.length > 0 && bytes.at(-1) !== LINE_BREAK ? 1 : 0;
  let start = 0;
  for (let at = bytes.length - 1; at >= 0; at--) {
    if (bytes[at] !== LINE_BREAK) continue;
    if (lineCount === maxLines) start = at + 1;
    lineCount += 1;
  }
  return { content: decodeLog(bytes.subarray(start)), lineCount };
}

/**
 * Reads the end of a log or crash report from the list of log files. Compressed files are streamed, so that a large one
 * does not fill the memory.
 */
export async function readServerLogFile(
  serverPath: string,
  fileName: string,
  category: LogCategory = 'log',
  lastLines = Number.POSITIVE_INFINITY,
): Promise<PlainResult<LogText>> {
  const { folders, invalid } = placesOf(fileName, category);
  if (!isFileName(fileName)) return { success: false, error: invalid };
  try {
    const file = await findFile(folders.map((folder) => join(serverPath, folder, fileName)));
    if (!file) return { success: false, error: 'File not found' };
    const isPacked = fileName.endsWith('.gz');
    const start = isPacked ? 0 : Math.max(0, file.size - MAX_LOG_READ_BYTES);
    const source = createReadStream(file.path, { start, highWaterMark: 256 * 1024 });
    const read = isPacked
      ? await pipeline(source, createGunzip({ chunkSize: 256 * 1024 }), readEnd)
      : await readEnd(source);
    const truncated = read.truncated || start > 0;
    return { success: true, truncated, ...lastLinesOf(read.bytes, lastLines) };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}
