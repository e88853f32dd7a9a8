import { fork } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { HostedBackend } from '../sandbox/backend';
import { addSharedWorld } from '../sandbox/backend/shared-world';
import { startStandIns } from '../sandbox/services-file';
import { StandIn } from '../sandbox/stand-in';
import { connectivity } from '../sandbox/stand-ins/connectivity';
import { webApi } from '../sandbox/stand-ins/web-api';
import { buildComputer, Computer } from '../src/main/services/online/world-transfer/testing/computers';

const EMAILS = ['mara@example.org', 'ilja@example.org'] as const;

/**
 * The minimal work for the same files: compressing, hashing and sending each; with `into`, fetching each of them again,
 * unpacking it and writing it to the disk.
 */
const BARE_SCRIPT = `
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import zlib from 'node:zlib';
process.on('message', async ({ url, paths, into }) => {
  const begun = performance.now();
  const left = paths.entries();
  await Promise.all(Array.from({ length: 64 }, async () => {
    for (const [index, path] of left) {
      if (into) {
        const packed = await (await fetch(url + '/' + index)).arrayBuffer();
        await writeFile(into + '/' + index, await promisify(zlib.gunzip)(packed));
        continue;
      }
      const packed = await promisify(zlib.gzip)(await readFile(path), { level: 1 });
      const sha1 = createHash('sha1').update(packed).digest('hex');
      await fetch(url + '/' + index, { method: 'PUT', body: packed, headers: { sha1 } });
    }
  }));
  if (into) spawnSync('sync', ['-f', into]);
  process.send(performance.now() - begun);
});
process.send({});
`;

/**
 * Sixty-four loops in the script draw from one shared iterator, so each path is handled once. A
 * file is stored under its index, not its name: 20 paths become objects 0 to 19, and the next
 * upload overwrites them. A download therefore needs an earlier upload of at least as many paths.
 */
async function startBareScript(place: string) {
  const objects = join(place, 'objects');
  mkdirSync(objects);
  // The type is written out because the handlers use the variable within its own initial value,
  // from which TypeScript could not infer it.
  const storage: StandIn = new StandIn('bare-storage', {
    'PUT /:name': async ({ body, headers }, { name = '' }) => {
      // Keeps the list of requests from growing with each transferred file.
      storage.requests.length = 0;
      if (createHash('sha1').update(body).digest('hex') !== headers['sha1']) return { status: 400 };
      await writeFile(join(objects, name), body);
      return {};
    },
    'GET /:name': async (_request, { name = '' }) => {
      storage.requests.length = 0;
      return { body: await readFile(join(objects, name)) };
    },
  });
  await storage.start();
  writeFileSync(join(place, 'bare.mjs'), BARE_SCRIPT);
  const script = fork(join(place, 'bare.mjs'));
  // The script sends an empty message once it listens. If it were not awaited here, the first
  // order would take it for its answer.
  await once(script, 'message');
  // Answers carry no mark of their order, so the next order must wait until this one is answered.
  const ask = async (order: object) => {
    script.send({ url: storage.url, ...order });
    return (await once(script, 'message'))[0] as number;
  };
  return {
    upload: (paths: readonly string[]) => ask({ paths }),
    async download(paths: readonly string[]) {
      const into = mkdtempSync(join(place, 'fetched-'));
      return ask({ paths, into });
    },
    async end() {
      script.kill();
      await storage.stop();
    },
  };
}

interface TwoComputers {
  readonly mara: Computer;
  readonly ilja: Computer;
  /** Uploads files without the application, and returns the time in milliseconds. */
  readonly runBareScript: (paths: readonly string[]) => Promise<number>;
  /** Downloads the files that `runBareScript` has uploaded. */
  readonly runBareDownload: (paths: readonly string[]) => Promise<number>;
}

/** Runs work with two computers that share an empty world. */
export async function withTwoComputers<Result>(
  work: (computers: TwoComputers) => Promise<Result>,
): Promise<Result> {
  const place = mkdtempSync(join(tmpdir(), 'vezorivarive-bench-'));
  const cloud = new HostedBackend();
  const web = webApi(undefined, cloud);
  const stopStandIns = await startStandIns(cloud, web, connectivity());
  const program = await buildComputer();
  const bare = await startBareScript(place);
  const [mara, ilja] = EMAILS.map((email) => new Computer(program, join(place, email), email)) as [
    Computer,
    Computer,
  ];
  try {
    await Promise.all([mara.start(), ilja.start()]);
    const id = await addSharedWorld(cloud, ...EMAILS);
    await Promise.all([mara.openWorld(id), ilja.openWorld(id)]);
    // The await is needed: without it, the finally block would kill the computers while the work
    // still runs.
    return await work({ mara, ilja, runBareScript: bare.upload, runBareDownload: bare.download });
  } finally {
    await Promise.all([mara.kill(), ilja.kill(), bare.end()]);
    await stopStandIns();
    for (const path of [place, program]) rmSync(path, { recursive: true, force: true });
  }
}
