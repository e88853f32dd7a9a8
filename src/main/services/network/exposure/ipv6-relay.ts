import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { networkInterfaces } from 'node:os';

type Interfaces = ReturnType<typeof networkInterfaces>;

/** A public IPv6 address of this computer, or undefined. */
export const getGlobalIPv6 = (interfaces: Interfaces): string | undefined =>
  Object.values(interfaces)
    .flatMap((addresses = []) => addresses)
    .find(({ family, internal, address }) => family === 'IPv6' && !internal && /^[23]/.test(address))
    ?.address;

export interface Relay {
  readonly ip: string;
  readonly port: number;
  /** Closes the relay and disconnects its players. */
  close(): void;
}

/** Lets friends join over IPv6 a game that listens on this computer. */
export async function openRelay(
  gamePort: number,
  wantedPort: number,
  interfaces = networkInterfaces(),
): Promise<Relay> {
  const ip = getGlobalIPv6(interfaces);
  if (!ip) throw new Error('No global IPv6 address found');
  const sockets = new Set<Socket>();
  const track = (socket: Socket) => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  };
  const server = createServer((friend) => {
    const game = connect(gamePort, '127.0.0.1');
    for (const [one, other] of [
      [friend, game],
      [game, friend],
    ] as const) {
      track(one);
      one.on('error', () => other.destroy());
      one.once('close', () => other.destroy());
      one.pipe(other);
    }
  });
  await once(server.listen({ port: wantedPort, host: '::', ipv6Only: true }), 'listening');
  server.on('error', (error) => console.error('IPv6: server listen error', error));
  const { port } = server.address() as AddressInfo;
  console.log(`IPv6: friends can join at [${ip}]:${port}`);
  return {
    ip,
    port,
    close: () => {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
