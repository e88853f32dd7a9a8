import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLimiter } from '#node/limiter';
import { startStandIns } from '../sandbox/services-file';
import { StandIn } from '../sandbox/stand-in';
import { zipOf } from '../sandbox/zip';
import { type Figure, median } from './figure';

const FILES = 200;
/**
 * With 200 files, 8 at a time and 40 ms for each answer, the script needs at least 25 rounds, or
 * 1000 ms.
 */
const MAX_PARALLEL = 8;
const RUNS = 5;
const TOKEN = 'a token for measuring';
/** The latency of the simulated mod hosts. Without it, single downloads would take no time. */
const ANSWER_MS = 40;

const fileName = (number: number) => `mod-${number}.jar`;

/** Mods of about 20 KB with different contents. */
const makeMods = (): Promise<readonly Buffer[]> =>
  Promise.all(
    Array.from({ length: FILES }, (_, number) =>
      zipOf({
        'fabric.mod.json': JSON.stringify({ id: `mod-${number}`, version: '1' }),
        'data.txt': Array.from({ length: 1500 }, (_, line) => `${(line * 7919 + number) ** 3}`).join('\n'),
      }),
    ),
  );

/** The same downloads in a simple script. */
async function fetchAlone(url: string, folder: string): Promise<number> {
  // Fails if the folder exists, so every run needs a folder of its own.
  mkdirSync(folder);
  const limit = createLimiter(MAX_PARALLEL);
  const begun = performance.now();
  await Promise.all(
    Array.from({ length: FILES }, (_, number) =>
      limit(async () => {
        // Writing the file is part of the limited task, so a slot becomes free only when the file
        // is on the disk.
        const answer = await fetch(`${url}/${fileName(number)}`);
        await writeFile(join(folder, fileName(number)), Buffer.from(await answer.arrayBuffer()));
      }),
    ),
  );
  return performance.now() - begun;
}

/** Starts a control service as the host does. */
async function startService(folder: string) {
  mkdirSync(folder);
  const service = spawn(process.execPath, ['dist/mc_server.js', '--dir', folder], {
    env: { ...process.env, MC_SERVER_TOKEN: TOKEN, UV_THREADPOOL_SIZE: '16' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let port: string | undefined;
  // The message with the port may arrive in several pieces, so the output is collected and
  // searched again after each piece.
  for (let output = ''; !port; port = /"ready":true,"port":(\d+)/.exec(output)?.[1]) {
    output += (await once(service.stdout, 'data'))[0];
  }
  // Nobody reads the output from here on. Without this the pipe could fill up and block the
  // service.
  service.stdout.resume();
  return {
    async install(zipPath: string): Promise<number> {
      const begun = performance.now();
      const answer = await fetch(`http://127.0.0.1:${port}/modpack`, {
        method: 'POST',
        headers: { authorization: `Bearer ${TOKEN}`, 'content-type': 'application/json' },
        body: JSON.stringify({ type: 'modrinth', zipPath }),
      });
      // A failed installation ends the benchmark instead of counting as a fast one.
      if (!answer.ok) throw new Error(`The pack was not installed: ${await answer.text()}`);
      return performance.now() - begun;
    },
    async end(): Promise<void> {
      service.kill();
      // Waits for the end of the process, so that it no longer uses its folder when that is
      // deleted.
      await once(service, 'exit');
    },
  };
}

export async function benchPacks(): Promise<readonly Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'vezorivarive-bench-'));
  const mods = await makeMods();
  const catalogue = new StandIn(
    'files of a pack',
    {
      'GET /mod-:number.jar': (_request, { number }) => ({ body: mods[Number(number)] ?? Buffer.alloc(0) }),
    },
    (url) => ({ modrinth: url }),
  );
  const leave = await startStandIns(catalogue);
  catalogue.behave({ delayMs: ANSWER_MS });
  try {
    const files = mods.map((mod, number) => ({
      path: `mods/${fileName(number)}`,
      downloads: [`${catalogue.url}/${fileName(number)}`],
      hashes: { sha512: createHash('sha512').update(mod).digest('hex') },
    }));
    const pack = join(home, 'pack.mrpack');
    const index = { name: 'Many', dependencies: { minecraft: '1.21.1' }, files };
    writeFileSync(pack, await zipOf({ 'modrinth.index.json': JSON.stringify(index) }));

    const service = await startService(join(home, 'server'));
    const [ours, alone]: [number[], number[]] = [[], []];
    // Alternating runs, so that a busy moment of the machine affects both. The first run of each is a
    // warm-up.
    for (let run = 0; run <= RUNS; run++) {
      // The two calls are awaited one after the other, so they never compete for the machine. The
      // service installs into the same server each time.
      const took = [await service.install(pack), await fetchAlone(catalogue.url, join(home, `alone-${run}`))];
      // Index 0 of the pair belongs to the service and index 1 to the script, so [1500, 1200] adds
      // 1500 to ours and 1200 to alone. Run 0 is dropped, which leaves five times each.
      if (run > 0) for (const [side, times] of [ours, alone].entries()) times.push(took[side] ?? Number.NaN);
    }
    await service.end();
    const yardstickValue = median(alone);
    return [
      {
        name: `A modpack of ${FILES} small files, each ${ANSWER_MS} ms away`,
        value: median(ours),
        unit: 'ms',
        yardstick: `the same files, ${MAX_PARALLEL} at a time, by a bare script`,
        yardstickValue,
        limit: 2 * yardstickValue,
      },
    ];
  } finally {
    await leave();
    await rm(home, { recursive: true, force: true });
  }
}
