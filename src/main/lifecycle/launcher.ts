import { chmod, mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { application } from '../application';

/**
 * The small program that login items and links start. They come without the shell's PATH, so it names Node and the
 * application in full, and is renewed at each start: the application may have been moved, or Node replaced. A drive that
 * never answers keeps a thread for good, so there are more of them than Node's four.
 */
export async function writeLauncher(): Promise<void> {
  const { launcher, mainScript, isPackaged } = application;
  if (isPackaged) return; // it came with the application and finds its own way
  const content =
    process.platform === 'win32'
      ? `@set UV_THREADPOOL_SIZE=16\r\n@"${process.execPath}" "${mainScript}" %*\r\n`
      : `#!/bin/sh\nUV_THREADPOOL_SIZE=16 exec ${[process.execPath, mainScript].map(quoted).join(' ')} "$@"\n`;
  if ((await readFile(launcher, 'utf8').catch(() => undefined)) === content) return;
  await mkdir(dirname(launcher), { recursive: true });
  await replaceFile(launcher, content, { mode: 0o755 });
  await chmod(launcher, 0o755);
}

const quoted = (path: string): string => `'${path.replaceAll("'", `'\\''`)}'`;
