/*
 * Measures how long a shared world of about 1 GB takes from one computer to another. One side
 * writes the world and uploads it, the other downloads it, and memory peaks are read around this
 * first transfer. Then each round gives the same 20 files new content, sends them up and down, and
 * has the bare script upload them too. Up must come before down, as the second computer is to
 * receive what the first has sent.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type Figure, median } from './figure';
import { withTwoComputers } from './two-computers';

const REGIONS = 100;
const SMALL_FILES = 4900;
const RUNS = 6;

/** A region file of about 10 MB, with compressed chunks in sectors of 4 KB as in the game. */
function region(): Buffer {
  // Between 6000 and 11,999 random bytes, which do not compress, then zeros up to 12,288, three
  // sectors of 4096: concat fills the rest when given a length. 850 of these make 10,444,800
  // bytes.
  const chunk = () => Buffer.concat([randomBytes(6000 + Math.floor(Math.random() * 6000))], 12_288);
  return Buffer.concat(Array.from({ length: 850 }, chunk));
}

const regionPath = (number: number) => `world/region/r.${number}.0.mca`;
const smallPath = (number: number) => `world/${number % 2 ? 'stats' : 'playerdata'}/${number}.dat`;
/**
 * As hex, 2000 bytes become 4000 characters that shrink to about half when compressed, unlike the
 * random bytes of a region.
 */
const small = () => randomBytes(2000).toString('hex');

/** Writes through to the disk, so that the next measurement does not wait for these files. */
function write(folder: string, path: string, content: string | Buffer): void {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content, { flush: true });
}

/** Changes the files that a few hours of play change. */
function play(folder: string): readonly string[] {
  const [regions, others] = [
    Array.from({ length: 12 }, (_, n) => regionPath(n)),
    Array.from({ length: 8 }, (_, n) => smallPath(n)),
  ];
  for (const path of regions) write(folder, path, region());
  for (const path of others) write(folder, path, small());
  return [...regions, ...others];
}

async function took(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

export async function benchWorlds(): Promise<readonly Figure[]> {
  return withTwoComputers(async ({ mara, ilja, runBareScript }) => {
    write(mara.folder, 'world/level.dat', small());
    for (let number = 0; number < REGIONS; number++) write(mara.folder, regionPath(number), region());
    for (let number = 0; number < SMALL_FILES; number++) write(mara.folder, smallPath(number), small());

    await Promise.all([mara.peakMemory(), ilja.peakMemory()]); // resets the peaks
    // These are the levels at rest, to be subtracted below: 150 MB here and a later peak of 230 MB
    // count as 80 MB.
    const [idleUp, idleDown] = await Promise.all([mara.peakMemory(), ilja.peakMemory()]);
    // Both functions are passed without their object, so they must not rely on being called on it.
    const firstUp = await took(mara.upload);
    const firstDown = await took(ilja.download);
    const [memoryUp, memoryDown] = [(await mara.peakMemory()) - idleUp, (await ilja.peakMemory()) - idleDown];

    const [up, down, yardstick]: [number[], number[], number[]] = [[], [], []];
    for (let run = 0; run < RUNS; run++) {
      const paths = play(mara.folder).map((path) => join(mara.folder, path));
      // Both take turns in going first.
      if (run % 2 === 0) yardstick.push(await runBareScript(paths));
      up.push(await took(mara.upload));
      down.push(await took(ilja.download));
      if (run % 2 === 1) yardstick.push(await runBareScript(paths));
    }
    // Downloads are held to the script's upload time as well: 1000 ms there allow 1500 ms in
    // either direction.
    const against = {
      unit: 'ms',
      yardstick: 'a bare script that hashes and sends these files alone',
      yardstickValue: median(yardstick),
      limit: 1.5 * median(yardstick),
    };
    return [
      { name: '20 changed files of a shared world of 1 GB go up', value: median(up), ...against },
      { name: 'The same come down', value: median(down), ...against },
      { name: 'The whole world goes up', value: firstUp / 1000, unit: 's' },
      { name: 'The whole world comes down', value: firstDown / 1000, unit: 's' },
      { name: 'Memory for the whole world going up', value: memoryUp, unit: 'MB', limit: 200 },
      { name: 'Memory for the whole world coming down', value: memoryDown, unit: 'MB', limit: 200 },
    ];
  });
}
