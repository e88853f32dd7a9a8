import { fork } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { StandIn } from '../sandbox/frame';
import { writeServicesFile } from '../sandbox/services-file';
import { connectivity } from '../sandbox/stand-ins/connectivity';
import { webApi } from '../sandbox/stand-ins/web-api';
import { buildComputer, Computer } from '../src/main/services/online/world-transfer/testing/computers';
import { type Figure, median } from './figure';

const EMAILS = ['mara@example.org', 'ilja@example.org'] as const;
const REGIONS = 100;
const SMALL_FILES = 4900;
const RUNS = 6;

/** A region file of about 10 MB, with compressed chunks in sectors of 4 KB as in the game. */
function region(): Buffer {
  const chunk = () => Buffer.concat([randomBytes(6000 + Math.floor(Math.random() * 6000))], 12_288);
  return Buffer.concat(Array.from({ length: 850 }, chunk));
}

const regionPath = (number: number) => `world/region/r.${number}.0.mca`;
const smallPath = (number: number) => `world/${number % 2 ? 'stats' : 'playerdata'}/${number}.dat`;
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

/**
 * The minimal work to upload files: compressing, hashing and sending each. Also the yardstick for downloads.
 */
const BARE_SCRIPT = `
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import zlib from 'node:zlib';
process.on('message', async ({ url, paths }) => {
  const begun = performance.now();
  await Promise.all(paths.map(async (path, index) => {
    const packed = await promisify(zlib.gzip)(await readFile(path), { level: 1 });
    const sha1 = createHash('sha1').update(packed).digest('hex');
    await fetch(url + '/' + index, { method: 'PUT', body: packed, headers: { sha1 } });
  }));
  process.send(performance.now() - begun);
});
process.send({});
`;

async function startBareScript(place: string) {
  const objects = join(place, 'objects');
  mkdirSync(objects);
  const storage: StandIn = new StandIn('bare-storage', {
    'PUT /:name': async ({ body, headers }, { name = '' }) => {
      storage.requests.length = 0;
      if (createHash('sha1').update(body).digest('hex') !== headers['sha1']) return { status: 400 };
      await writeFile(join(objects, name), body);
      return {};
    },
  });
  await storage.start();
  writeFileSync(join(place, 'bare.mjs'), BARE_SCRIPT);
  const script = fork(join(place, 'bare.mjs'));
  await once(script, 'message');
  return {
    async run(paths: readonly string[]) {
      script.send({ url: storage.url, paths });
      return (await once(script, 'message'))[0] as number;
    },
    async end() {
      script.kill();
      await storage.stop();
    },
  };
}

async function took(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

export async function benchWorlds(): Promise<readonly Figure[]> {
  const place = mkdtempSync(join(tmpdir(), 'vezorivarive-bench-'));
  const cloud = new HostedBackend();
  const web = webApi(undefined, cloud);
  const standIns = [cloud, web, connectivity()];
  await Promise.all(standIns.map((standIn) => standIn.start()));
  writeServicesFile(standIns, join(place, 'services.json'));
  process.env.VEZORIVARIVE_SERVICES = join(place, 'services.json');
  const program = await buildComputer();
  const bare = await startBareScript(place);
  const [mara, ilja] = EMAILS.map((email) => new Computer(program, join(place, email), email)) as [
    Computer,
    Computer,
  ];
  try {
    await Promise.all([mara.start(), ilja.start()]);
    const [row] = await cloud.query<{ readonly id: string }>(
      `insert into servers (server_name, owner) values ('Cove', $1) returning id`,
      [userIdOf(EMAILS[0])],
    );
    const id = row?.id ?? '';
    await cloud.query('insert into multihost_servers (id) values ($1)', [id]);
    await cloud.query(`insert into multihost_server_users values ($1, $2, 'owner'), ($1, $3, 'member')`, [
      id,
      ...EMAILS.map(userIdOf),
    ]);
    await Promise.all([mara.enter(id), ilja.enter(id)]);
    write(mara.folder, 'world/level.dat', small());
    for (let number = 0; number < REGIONS; number++) write(mara.folder, regionPath(number), region());
    for (let number = 0; number < SMALL_FILES; number++) write(mara.folder, smallPath(number), small());

    await Promise.all([mara.memory(), ilja.memory()]);
    const [idleUp, idleDown] = await Promise.all([mara.memory(), ilja.memory()]);
    const firstUp = await took(mara.upload);
    const firstDown = await took(ilja.download);
    const [memoryUp, memoryDown] = [(await mara.memory()) - idleUp, (await ilja.memory()) - idleDown];

    const [up, down, yardstick]: [number[], number[], number[]] = [[], [], []];
    for (let run = 0; run < RUNS; run++) {
      const paths = play(mara.folder).map((path) => join(mara.folder, path));
      // Both take turns in going first.
      if (run % 2 === 0) yardstick.push(await bare.run(paths));
      up.push(await took(mara.upload));
      down.push(await took(ilja.download));
      if (run % 2 === 1) yardstick.push(await bare.run(paths));
    }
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
  } finally {
    await Promise.all([mara.kill(), ilja.kill(), bare.end()]);
    await Promise.all(standIns.map((standIn) => standIn.stop()));
    for (const path of [place, program]) rmSync(path, { recursive: true, force: true });
  }
}
