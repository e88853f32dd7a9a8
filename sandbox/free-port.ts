import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isAlive } from '#node/processes';

/** Above the usual ports of games, and below those that the system gives to other programs. */
const FIRST_PORT = 26_000;
const LAST_PORT = 32_000;
/** A server whose port is taken moves to the next ones, so these are reserved too. */
const BLOCK = 4;
/** The number of ports that each process uses before it reaches those of another one. */
const OWN_PORTS = 80;

let nextPort = FIRST_PORT + ((process.pid * OWN_PORTS) % (LAST_PORT - FIRST_PORT));

/** One file for each port, with the process that uses it. Tests of other checkouts and users share the folder. */
const RESERVATIONS = join(tmpdir(), 'vezorivarive-test-ports');

/** Keeps other test processes from a port, also while nothing listens there. */
function reserve(port: number): boolean {
  const file = join(RESERVATIONS, String(port));
  try {
    mkdirSync(RESERVATIONS, { recursive: true });
    chmodSync(RESERVATIONS, 0o777);
  } catch {
    // Another user has created the folder.
  }
  for (let attempt = 1; attempt <= 2; attempt++) {
    try {
      writeFileSync(file, String(process.pid), { flag: 'wx' });
      return true;
    } catch {
      try {
        if (isAlive(Number(readFileSync(file, 'utf8')))) return false;
        rmSync(file, { force: true });
      } catch {
        return false;
      }
    }
  }
  return false;
}

async function isFree(port: number): Promise<boolean> {
  const server = createServer();
  const socket = createSocket('udp4');
  try {
    await Promise.all([
      once(server.listen(port, '127.0.0.1'), 'listening'),
      once(socket.bind(port, '127.0.0.1'), 'listening'),
    ]);
    return true;
  } catch {
    return false;
  } finally {
    server.close();
    socket.close();
  }
}

/** Returns a different port on each call. It stays reserved until this process ends. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = nextPort;
    nextPort = port + BLOCK < LAST_PORT ? port + BLOCK : FIRST_PORT;
    const block = Array.from({ length: BLOCK }, (_, index) => port + index);
    if (block.every(reserve) && (await isFree(port))) return port;
  }
}
