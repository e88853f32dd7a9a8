/*
 * Measures how long a world of many small files takes from one computer to another, and how long
 * the hosts are blocked meanwhile. The same paths first go through bare scripts, whose times
 * become the yardsticks. The upload has to finish before the download starts, since the second
 * computer fetches what the first one shared.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Figure, seconds } from './figure';
import { withTwoComputers } from './two-computers';

const FILES = 50_000;

/** Creates a world with a small file for each player and claim. */
function makeWorld(folder: string): readonly string[] {
  // Number 0 becomes world/level.dat. The others are spread over a hundred folders, so 250 becomes
  // world/data-50/250.json.
  return Array.from({ length: FILES }, (_, number) => {
    const place = join(folder, 'world', number ? `data-${number % 100}` : '');
    // Number 0 creates the world folder, and 1 to 100 create data-1 to data-99 and data-0. Later
    // numbers find their folder in place.
    if (number <= 100) mkdirSync(place, { recursive: true });
    const path = join(place, number ? `${number}.json` : 'level.dat');
    const stats = Array.from({ length: 60 }, (_, item) => [`item_${item}`, (number * 7919 * item) % 1000]);
    writeFileSync(path, JSON.stringify(Object.fromEntries(stats)));
    return path;
  });
}

/** Uploads and downloads a shared world of many small files. */
export function benchManyFiles(): Promise<readonly Figure[]> {
  return withTwoComputers(async ({ mara, ilja, runBareScript, runBareDownload }) => {
    mkdirSync(join(mara.folder, 'world'));
    writeFileSync(join(mara.folder, 'world', 'level.dat'), 'new');
    await mara.upload(); // warm-up: both load their libraries
    await ilja.download();
    // This also replaces the short level.dat of the warm-up.
    const paths = makeWorld(mara.folder);
    // The scripts report milliseconds, while the figures are in seconds.
    const bareUp = (await runBareScript(paths)) / 1000;
    const bareDown = (await runBareDownload(paths)) / 1000;
    await Promise.all([mara.longestBlock(), ilja.longestBlock()]); // starts the measurement anew
    const up = await seconds(mara.upload);
    const down = await seconds(ilja.download);
    return [
      {
        name: `A shared world of ${FILES} small files goes up`,
        value: up,
        unit: 's',
        yardstick: 'a bare script that compresses and sends these files',
        yardstickValue: bareUp,
        limit: 2 * bareUp,
      },
      {
        name: 'The same world comes down',
        value: down,
        unit: 's',
        yardstick: 'a bare script that fetches, unpacks and writes these files',
        yardstickValue: bareDown,
        limit: 2.5 * bareDown, // the application also compares, moves and records each file
      },
      {
        name: 'Longest pause of the host meanwhile',
        value: Math.max(await mara.longestBlock(), await ilja.longestBlock()),
        unit: 'ms',
        limit: 50,
      },
    ];
  });
}
