import { join } from 'node:path';
import { flushFile, flushFolder } from '../durable';
import { runProgram } from '../processes';
import { onDisk } from './disk';
import { ParallelWork } from './parallel-work';
import { walkTree } from './tree';

/** Flushes the whole disk of a folder on Linux, which is much faster than one file after another. */
async function flushDisk(folder: string): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  return runProgram('sync', ['-f', folder]).then(
    ({ code }) => code === 0,
    () => false,
  );
}

/** Resolves when all files of a folder are on the disk. */
export async function flushTree(folder: string): Promise<void> {
  if (await flushDisk(folder)) return;
  const files = new ParallelWork();
  const flushAll = async () => {
    for await (const { name, kind } of walkTree(folder, () => false)) {
      const path = onDisk(join(folder, name));
      if (kind !== 'link') await files.begin(() => (kind === 'file' ? flushFile : flushFolder)(path));
    }
  };
  await flushAll().finally(() => files.end());
  await flushFolder(folder);
}
