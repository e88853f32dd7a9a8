import { connect } from 'node:net';
import { StandIn } from '../stand-in';

const isListening = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(port, '127.0.0.1');
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false));
    socket.once('connect', () => socket.destroy());
  });

/**
 * Checks whether a server answers at an address. Like the real service, it does not find current Bedrock servers,
 * unless a test sets that.
 */
export function serverStatus() {
  const state = { findsBedrock: false, holdsMs: 60_000 };
  const standIn = new StandIn(
    'server-status',
    {
      'GET /status/:protocol/:address': async (_request, { protocol, address = '' }) => {
        const port = Number(/:(\d+)$/.exec(address)?.[1]);
        if (!port) return { status: 400, body: 'Invalid address value' };
        const online = protocol === 'java' ? await isListening(port) : state.findsBedrock;
        return { json: { online, port, expires_at: Date.now() + state.holdsMs } };
      },
    },
    (url) => ({ serverStatus: url }),
  );
  return Object.assign(standIn, { state });
}
