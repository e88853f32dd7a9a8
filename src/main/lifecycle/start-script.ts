import { chmod, mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { application } from '../application';

/**
 * The script that login items and links start. They run without the shell's PATH, so it contains the
 * full paths of Node and of the application, and is written again at each start in case either has moved. A
 * thread blocks forever on a drive that does not answer, so Node gets 16 threads instead of 4.
 */
export async function writeStartScript(): Promise<void> {
  const { program, mainScript, isPackaged } = application;
  if (isPackaged) return; // the package contains its own start script
  const content =
    process.platform === 'win32'
      ? `@set UV_THREADPOOL_SIZE=16\r\n@"${process.execPath}" "${mainScript}" %*\r\n`
      : `#!/bin/sh\nUV_THREADPOOL_SIZE=16 exec ${[process.execPath, mainScript].map(quoted).join(' ')} "$@"\n`;
  if ((await readFile(program, 'utf8').catch(() => undefined)) === content) return;
  await mkdir(dirname(program), { recursive: true });
  await replaceFile(program, content, { mode: 0o755 });
  await chmod(program, 0o755);
}

const quoted = (path: string): string => `'${path.replaceAll("'", `'\\''`)}'`;
