import { open, stat } from 'node:fs/promises';
import { PassThrough } from 'node:stream';
import { finished } from 'node:stream/promises';
import { abortableSleep } from '#node/cancellation';
import { readLines } from '../console';

const PAUSE_MS = 250;

/** Passes on all lines of a game's log, and those that the game adds while it runs. */
export async function followLog(
  path: string,
  runs: () => boolean,
  onLine: (line: string) => void,
): Promise<void> {
  const output = new PassThrough();
  readLines(output, onLine);
  let file = await open(path);
  try {
    for (;;) {
      const isLast = !runs();
      const { bytesRead, buffer } = await file.read();
      output.write(buffer.subarray(0, bytesRead));
      if (bytesRead > 0) continue;
      if (isLast) break;
      const present = await stat(path).catch(() => undefined);
      if (present && present.ino !== (await file.stat()).ino) {
        await file.close(); // the game begins a new file each day
        file = await open(path);
      }
      await abortableSleep(PAUSE_MS);
    }
  } finally {
    await file.close();
    output.end();
  }
  await finished(output);
}
