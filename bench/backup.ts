/*
 * Measures how the control service copes with backing up a world of 1 GB: the duration, the
 * slowest answer to other requests meanwhile, and the additional memory. A generated world is
 * first packed by the zip program as a yardstick, and then the built service is started on the
 * same folder. While one request makes the backup, a loop keeps sending small requests and
 * sampling the memory of the process.
 */
import { spawn } from 'node:child_process';
import { randomBytes, randomInt } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { deflateSync } from 'node:zlib';
import pidusage from 'pidusage';
import { codeOf } from '#node/errors';
import { runProgram } from '#node/processes';
import type { Figure } from './figure';

const WORLD_SIZE = 1024 ** 3;
const TOKEN = 'a token for measuring';

/**
 * Creates a world like the game's: region files with compressed chunks in sectors of 4 KB, and many small
 * files.
 */
function makeWorld(folder: string): void {
  // The chunks are put together from 300 short byte strings of 3 to 14 bytes, because purely
  // random data would hardly compress.
  const blocks = Array.from({ length: 300 }, () => randomBytes(randomInt(3, 15)));
  // The cube favours low indexes, so some strings repeat far more often than others: a random 0.5
  // becomes 0.125 and picks index 37 of 300.
  const block = () => blocks[Math.floor(Math.random() ** 3 * blocks.length)] ?? Buffer.alloc(1);
  const chunks = Array.from({ length: 3000 }, () => {
    const packed = deflateSync(Buffer.concat(Array.from({ length: randomInt(2000, 7000) }, block)));
    // A total length beyond the content makes Buffer.concat fill the rest with zeros. A packed
    // chunk of 9000 bytes takes three sectors, 12288 bytes.
    return Buffer.concat([packed], Math.ceil(packed.length / 4096) * 4096);
  });
  const chunk = () => chunks[randomInt(chunks.length)] ?? Buffer.alloc(4096);
  for (const name of ['region', 'stats']) mkdirSync(join(folder, name), { recursive: true });
  for (let size = 0, number = 0; size < WORLD_SIZE; number++) {
    const region = Buffer.concat(Array.from({ length: 1024 }, chunk));
    writeFileSync(join(folder, 'region', `r.${number}.0.mca`), region);
    size += region.length;
  }
  for (let player = 0; player < 1000; player++) {
    const stats = Array.from({ length: 100 }, (_, item) => [`minecraft:item_${item}`, randomInt(1000)]);
    writeFileSync(join(folder, 'stats', `${player}.json`), JSON.stringify(Object.fromEntries(stats)));
  }
}

/** Starts a control service, with functions that send requests and stop it. */
export async function startService(folder: string) {
  const env = { ...process.env, MC_SERVER_TOKEN: TOKEN };
  const stdio = ['ignore', 'pipe', 'inherit'] as const;
  // The path is relative, so the benchmark must run from the folder that contains the built dist.
  const service = spawn(process.execPath, ['dist/mc_server.js', '--dir', folder], { env, stdio: [...stdio] });
  let port: string | undefined;
  // The output is collected across events, because the ready message may arrive in pieces. The
  // loop ends once the port can be read from it.
  for (let output = ''; !port; port = /"ready":true,"port":(\d+)/.exec(output)?.[1]) {
    output += (await once(service.stdout, 'data'))[0];
  }
  // Keeps draining the output that nobody reads from here on; a full pipe could otherwise block
  // the service.
  service.stdout.resume();
  const ask = async (method: string, path: string, request?: object): Promise<number> => {
    const begun = performance.now();
    const headers = {
      authorization: `Bearer ${TOKEN}`,
      ...(request && { 'content-type': 'application/json' }),
    };
    const body = request && JSON.stringify(request);
    const answer = await fetch(`http://127.0.0.1:${port}${path}`, { method, headers, body });
    if (!answer.ok) throw new Error(`${path} answered ${answer.status}: ${await answer.text()}`);
    // The body is read to its end, so that the measured time covers the whole answer.
    await answer.arrayBuffer();
    return performance.now() - begun;
  };
  const memory = async () => (await pidusage(service.pid ?? 0)).memory / 1024 ** 2;
  return { service, ask, memory };
}

/** The time in seconds that the `zip` program needs for the same folder; undefined if it is not installed. */
async function zipAlone(folder: string, archive: string): Promise<number | undefined> {
  const begun = performance.now();
  try {
    const { code, stderr } = await runProgram('zip', ['-9', '-q', '-r', archive, '.'], { cwd: folder });
    if (code !== 0) throw new Error(`zip failed: ${stderr}`);
    return (performance.now() - begun) / 1000;
  } catch (error) {
    // ENOENT means that the program does not exist, which is acceptable. Other errors end the
    // benchmark.
    if (codeOf(error) !== 'ENOENT') throw error;
    console.log('The program zip is not installed: the backup is measured without a yardstick.');
    return undefined;
  }
}

export async function benchBackup(): Promise<readonly Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'vezorivarive-bench-'));
  const folder = join(home, 'server');
  try {
    makeWorld(join(folder, 'world'));
    // Runs before the service starts, so the two do not compete for the disk. Without zip the
    // figure has neither yardstick nor limit; otherwise a zip time of 40 s allows the backup 50 s.
    const yardstickValue = await zipAlone(folder, join(home, 'yardstick.zip'));

    const { service, ask, memory } = await startService(folder);
    // The warm-up comes before the first memory sample, so that its growth is not charged to the
    // backup.
    for (let warmUp = 0; warmUp < 50; warmUp++) await ask('GET', '/files');
    const before = await memory();
    let most = before;
    let slowest = 0;
    let isDone = false;
    // Not awaited yet, so that the loop below can send its requests while the backup runs. The
    // flag ends that loop.
    const backup = ask('POST', '/backups').finally(() => {
      isDone = true;
    });
    while (!isDone) {
      slowest = Math.max(slowest, await ask('GET', '/files'));
      most = Math.max(most, await memory());
      await sleep(20);
    }
    const took = (await backup) / 1000;
    service.kill();
    await once(service, 'exit');

    return [
      {
        name: 'Backup of a world of 1 GB',
        value: took,
        unit: 's',
        ...(yardstickValue && { yardstick: 'zip -9', yardstickValue, limit: yardstickValue / 0.8 }),
      },
      { name: 'Slowest other answer of the service meanwhile', value: slowest, unit: 'ms', limit: 50 },
      { name: 'Memory that the service needs for it', value: most - before, unit: 'MB', limit: 150 },
    ];
  } finally {
    await rm(home, { recursive: true, force: true });
  }
}
