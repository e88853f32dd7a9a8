/*
 * Measures the built control service in three ways: how long it takes to print its ready line, how
 * much memory it holds when idle, and how fast it passes console lines to a subscriber. The
 * exported function runs these one after another in one temporary folder. Each process comes from
 * the same start helper, which waits for a JSON line with the port. For the console, a bare script
 * prints the same kind of ready line and gets the same bursts, so its median sets the limit.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { WebSocket } from 'ws';
import { installGame } from '../sandbox/game';
import { type Figure, median } from './figure';

const TOKEN = 'a token for measuring';
const STARTS = 9;
const IDLE_MS = 5000;
const BURSTS = 7;
const LINES = 100_000;

interface Running {
  readonly process: ChildProcess;
  readonly port: string;
  /** The time from the start of the process to its ready line, in milliseconds. */
  readonly took: number;
}

/** Starts a program that prints its port like the control service. */
async function start(...args: string[]): Promise<Running> {
  const begun = performance.now();
  const child = spawn(process.execPath, args, {
    env: { ...process.env, MC_SERVER_TOKEN: TOKEN },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // Collects the output until the port is found, since the ready line can come split over several
  // chunks; the error below also quotes it.
  let output = '';
  const port = await new Promise<string>((resolve, reject) => {
    const take = (chunk: Buffer) => {
      output += chunk;
      const [, found] = /"ready":true,"port":(\d+)/.exec(output) ?? [];
      if (!found) return;
      // If nobody read the pipes any more, they could fill up and block the child, so both streams
      // go on flowing with their data dropped.
      for (const stream of [child.stdout, child.stderr]) stream.off('data', take).resume();
      resolve(found);
    };
    for (const stream of [child.stdout, child.stderr]) stream.on('data', take);
    // Matters only before the ready line: once the promise is resolved, the rejection at a normal
    // end has no effect.
    child.once('close', () => reject(new Error(`${args[0]} ended: ${output}`)));
  });
  return { process: child, port, took: performance.now() - begun };
}

/**
 * The process must still be running, because the exit event comes once and a later wait would not
 * end.
 */
async function end({ process }: Running): Promise<void> {
  process.kill();
  await once(process, 'exit');
}

const startService = (folder: string) => start('dist/mc_server.js', '--dir', folder);

/** The resident memory of the process, in MB. */
function memoryOf({ process }: Running): number {
  // Needs Linux, where this file gives the value in kB: 81920 kB become 80 MB. Without a match the
  // result is NaN.
  const [, kilobytes] = /^VmRSS:\s+(\d+) kB/m.exec(readFileSync(`/proc/${process.pid}/status`, 'utf8')) ?? [];
  return Number(kilobytes) / 1024;
}

/** Only forwards lines like the control service: it reads a pipe and sends each line over a WebSocket. */
const BARE_SCRIPT = `
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { WebSocketServer } from 'ws';
const game = spawn('./bedrock_server', [], { cwd: process.argv[2], stdio: ['pipe', 'pipe', 'inherit'] });
const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
const readers = new Set();
server.on('connection', (reader) => {
  readers.add(reader);
  reader.on('message', (command) => game.stdin.write(command + '\\n'));
});
createInterface({ input: game.stdout }).on('line', (line) => {
  for (const reader of readers) reader.send(line);
});
server.on('listening', () => console.log(JSON.stringify({ ready: true, port: server.address().port })));
process.on('SIGTERM', () => {
  game.once('exit', () => process.exit());
  game.stdin.write('stop\\n');
});
`;

async function open(url: string): Promise<WebSocket> {
  const socket = new WebSocket(url, { headers: { authorization: `Bearer ${TOKEN}` } });
  await once(socket, 'open');
  return socket;
}

/** The time until a burst has arrived completely and in order. */
function burst(socket: WebSocket, command: (text: string) => unknown): Promise<number> {
  return new Promise((resolve, reject) => {
    const begun = performance.now();
    let next = 1;
    const take = (data: Buffer) => {
      const at = data.indexOf('Line ');
      if (at < 0) return;
      if (Number.parseInt(data.toString('latin1', at + 5, at + 12), 10) !== next) {
        reject(new Error(`Line ${next} did not arrive in order`));
      }
      next += 1;
      if (next <= LINES) return;
      socket.off('message', take);
      resolve(performance.now() - begun);
    };
    // Listens before the command goes out, so that the first lines cannot be missed.
    socket.on('message', take);
    command(`burst ${LINES}`);
  });
}

async function benchConsole(home: string): Promise<Figure> {
  const folders = ['ours', 'yardstick'].map((name) => join(home, name)) as [string, string];
  for (const folder of folders) await installGame(folder, { edition: 'bedrock' });
  const service = await startService(folders[0]);
  const post = (path: string, body = {}) =>
    fetch(`http://127.0.0.1:${service.port}${path}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${TOKEN}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    });
  await post('/start');
  const ours = await open(`ws://127.0.0.1:${service.port}/console/stream`);

  const file = join('dist', 'tools', 'bare-console.mjs'); // here Node finds the same library
  writeFileSync(file, BARE_SCRIPT);
  const script = await start(file, folders[1]);
  const bare = await open(`ws://127.0.0.1:${script.port}`);

  const times: [number[], number[]] = [[], []];
  // Alternating runs, so that a busy moment of the machine affects both. The first run of each is a warm-up.
  for (let run = 0; run <= BURSTS; run++) {
    // The entries are evaluated in order, so the second burst starts only after the first has
    // arrived in full.
    const took = [
      await burst(ours, (command) => post('/command', { command })),
      await burst(bare, (command) => bare.send(command)),
    ] as const;
    // Eight rounds run and round 0 is dropped, which leaves seven times on each side.
    if (run > 0) for (const side of [0, 1] as const) times[side].push(took[side]);
  }
  await Promise.all([end(service), end(script)]);
  const yardstickValue = median(times[1]);
  return {
    name: `${LINES} console lines to a subscriber`,
    value: median(times[0]),
    unit: 'ms',
    yardstick: 'a bare script that sends each line on',
    yardstickValue,
    limit: 2 * yardstickValue,
  };
}

export async function benchService(): Promise<readonly Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'vezorivarive-bench-'));
  try {
    const starts: number[] = [];
    for (let run = 0; run < STARTS; run++) {
      const service = await startService(home);
      starts.push(service.took);
      // Waits for the exit, so that the next start does not overlap with this service in the same
      // folder.
      await end(service);
    }
    const idle = await startService(home);
    await new Promise((resolve) => setTimeout(resolve, IDLE_MS));
    // Read while the process lives, since its entry under /proc goes away with it.
    const memory = memoryOf(idle);
    await end(idle);
    return [
      {
        name: 'From the start of the control service to its ready line',
        value: median(starts),
        unit: 'ms',
        limit: 500,
      },
      { name: 'Memory of the idle control service', value: memory, unit: 'MB', limit: 80 },
      await benchConsole(home),
    ];
  } finally {
    await rm(home, { recursive: true, force: true });
  }
}
