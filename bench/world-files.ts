/*
 * Measures how fast the application finds the few changed files in a large shared world. It
 * creates the world, lists it once, and derives from that list both the cloud's rows and the local
 * note, so that the files seem uploaded. Only then do some of them get a newer time, and the plan
 * must find that number in each run. A plain loop that lists everything and hashes the new files
 * gives the time to compare with.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, mkdtemp, readdir, rm, stat, truncate, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import {
  listForUpload,
  listWorld,
  planUpload,
  readCloudWorld,
  sharedFilesOf,
} from '../src/main/services/online/world-files';
import { type Figure, median } from './figure';

const FILES = 5000;
const CHANGED = 20;
/**
 * Rounded up: 1,073,741,824 bytes in 5000 files make 214,749 bytes each, slightly more than 1 GB
 * together.
 */
const SIZE = Math.ceil(2 ** 30 / FILES);
const RUNS = 7;

async function makeWorld(folder: string): Promise<void> {
  await writeFile(join(folder, 'level.dat'), '');
  for (let number = 0; number < FILES; number++) {
    const region = join(folder, `dimension-${number % 10}`);
    if (number < 10) await mkdir(region);
    const path = join(region, `r.${number}.0.mca`);
    await writeFile(path, '');
    // Extends the empty file to its size without writing the content, which then reads as zeros.
    await truncate(path, SIZE);
  }
}

/** The same work in a simple script: lists all files, and hashes those changed since the last time. */
async function hashYoungAlone(folder: string, since: number): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    if ((await stat(path)).mtimeMs > since) await pipeline(createReadStream(path), createHash('sha1'));
  }
}

const measure = async (work: () => Promise<unknown>): Promise<number> => {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    const begun = performance.now();
    await work();
    times.push(performance.now() - begun);
  }
  return median(times);
};

export async function benchWorldFiles(): Promise<readonly Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'vezorivarive-bench-world-'));
  try {
    await mkdir(join(folder, 'world'));
    await makeWorld(join(folder, 'world'));
    const isSharedFile = sharedFilesOf({ serverType: 'paper' });
    const { files } = await listWorld(folder, isSharedFile);
    const rows = [...files].map(([file_name, { ms, size }]) => ({
      file_name,
      last_uploaded: new Date(ms).toISOString(),
      size,
    }));
    const cloud = readCloudWorld(rows);
    const note = {
      version: cloud.version,
      files: Object.fromEntries([...files].map(([path, { ms }]) => [path, ms])),
    };
    // In seconds, as utimes expects, and a minute ahead of the clock. The change must come after
    // the rows and the note are built, or they would already contain it.
    const later = Date.now() / 1000 + 60;
    for (const path of [...files.keys()].slice(-CHANGED)) await utimes(join(folder, path), later, later);

    // Lives in memory, and an update changes nothing, so each run starts from the same note.
    const noteFile = { read: async () => note, update: async () => note };
    const plan = async () => {
      const local = await listForUpload(folder, isSharedFile, noteFile);
      const { send } = planUpload({ cloud: readCloudWorld(rows), local, note, isSharedFile });
      // Stops the benchmark if the plan is wrong, since its time would mean nothing then.
      if (send.size !== CHANGED) throw new Error(`${send.size} files instead of ${CHANGED}`);
    };
    const value = await measure(plan);
    // The bound lies between the untouched files, whose times are past, and the changed ones,
    // which were set 60 s ahead. It moves with each run, so the loop hashes those files only
    // within about 59 s of that change.
    const yardstickValue = await measure(() => hashYoungAlone(folder, Date.now() + 1000));
    return [
      {
        name: `Finding ${CHANGED} changed files in a shared world of 1 GB in ${FILES} files`,
        value,
        unit: 'ms',
        yardstick: 'a bare script that looks at all and hashes those',
        yardstickValue,
      },
      {
        name: 'Memory of the process after that',
        value: process.memoryUsage().rss / 2 ** 20,
        unit: 'MB',
        limit: 300,
      },
    ];
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
