import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { codeOf } from '#node/errors';

/** More than any command line that a system accepts in practice. */
const MAX_MESSAGE = 4 * 1024 * 1024;

/**
 * What became of a command line that was handed to another instance: it was answered; the instance lives but
 * says nothing; it hung up, because it ends or has lost the lock itself; or nobody is there.
 */
export type Outcome = { readonly ending: boolean } | 'silent' | 'hung up' | 'gone';

/** One message is one line of JSON. */
function readMessage(socket: Socket, take: (message: unknown) => void): void {
  let text = '';
  socket.setEncoding('utf8');
  socket.on('data', (part: string) => {
    text += part;
    const end = text.indexOf('\n');
    if (end < 0 && text.length < MAX_MESSAGE) return;
    socket.removeAllListeners('data');
    try {
      take(JSON.parse(text.slice(0, end)));
    } catch {
      socket.destroy();
    }
  });
}

/** Hands a command line to whoever listens at the address. */
export function handOver(address: string, argv: readonly string[], patienceMs: number): Promise<Outcome> {
  return new Promise((resolve) => {
    const socket = createConnection(address);
    const finish = (outcome: Outcome) => {
      clearTimeout(timer);
      socket.destroy();
      resolve(outcome);
    };
    const timer = setTimeout(() => finish('silent'), patienceMs);
    let connected = false;
    socket.on('connect', () => {
      connected = true;
      socket.write(`${JSON.stringify({ argv })}\n`);
    });
    readMessage(socket, (message) =>
      finish({ ending: (message as { ending?: unknown } | null)?.ending === true }),
    );
    socket.on('close', () => finish('hung up'));
    socket.on('error', (error) => {
      if (connected) return finish('hung up');
      // Anything else, such as a full queue, comes from somebody who is there.
      const nobody = ['ECONNREFUSED', 'ENOENT', 'ENOTSOCK'].includes(codeOf(error) ?? '');
      finish(nobody ? 'gone' : 'silent');
    });
  });
}

const isCommandLine = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((argument) => typeof argument === 'string');

export interface Listener {
  /** Hangs up on everybody and frees the address. */
  close(): Promise<void>;
}

/**
 * Listens for the command lines of later starts. `answer` may take its time; without an answer the line is hung
 * up.
 */
export async function listen(
  address: string,
  answer: (argv: readonly string[]) => Promise<{ readonly ending: boolean } | undefined>,
): Promise<Listener> {
  const callers = new Set<Socket>();
  const server: Server = createServer((socket) => {
    callers.add(socket);
    socket.on('close', () => callers.delete(socket));
    socket.on('error', () => socket.destroy());
    readMessage(socket, async (message) => {
      const argv = (message as { argv?: unknown } | null)?.argv;
      const reply = isCommandLine(argv) ? await answer(argv) : undefined;
      if (reply) socket.end(`${JSON.stringify(reply)}\n`);
      else socket.destroy();
    });
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, resolve);
  });
  server.on('error', (error) => console.error('[Instance] The line for later starts failed:', error));
  return {
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const caller of callers) caller.destroy();
      }),
  };
}
