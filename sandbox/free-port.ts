import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer } from 'node:net';

/** Above the usual ports of games, and below those that the system gives to other programs. */
const FIRST_PORT = 26_000;
const LAST_PORT = 32_000;
/** The number of ports that each process uses before it reaches those of another one. */
const OWN_PORTS = 50;

let nextPort = FIRST_PORT + ((process.pid * OWN_PORTS) % (LAST_PORT - FIRST_PORT));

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

/** Returns a different port on each call, so that a port stays reserved while its owner does not listen. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = nextPort;
    nextPort = port < LAST_PORT ? port + 1 : FIRST_PORT;
    if (await isFree(port)) return port;
  }
}
