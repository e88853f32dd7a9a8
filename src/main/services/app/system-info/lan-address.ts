import { createSocket } from 'node:dgram';

/** Any public address works: no data is sent to it. */
const OUTSIDE = '1.1.1.1';

/**
 * The address of this computer in its local network: the local address of a route to the internet. Choosing
 * the route sends nothing, so this also works offline. Null without a network.
 */
export function getLanIpv4(outside = OUTSIDE): Promise<string | null> {
  return new Promise((resolve) => {
    const socket = createSocket('udp4');
    const answer = (address: string | null) => {
      socket.close();
      resolve(address);
    };
    socket.once('error', () => answer(null));
    socket.once('connect', () => {
      const { address } = socket.address();
      answer(address === '127.0.0.1' ? null : address);
    });
    socket.connect(80, outside);
  });
}
