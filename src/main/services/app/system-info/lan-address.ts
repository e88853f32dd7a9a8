import { createSocket } from 'node:dgram';

/** Any address outside does: nothing is ever sent there. */
const OUTSIDE = '1.1.1.1';

/**
 * The address under which this computer's network knows it: the one from which the system would reach the outside.
 * Asking for the way is enough, so the answer comes at once and also where the internet is out of reach. Null without
 * a network.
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
