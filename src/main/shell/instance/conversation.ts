import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { codeOf } from '#node/errors';

/** Longer than any command line in practice. */
const MAX_MESSAGE = 4 * 1024 * 1024;

/**
 * The result of passing a command line to another instance: its answer, where `ending` says that it will quit soon;
 * 'silent' when it runs but does not answer; 'hung up' when it closed the connection without an answer; 'gone' when
 * no process listens.
 */
export type Outcome = { readonly ending: boolean } | 'silent' | 'hung up' | 'gone';

/** A message is one line of JSON. */
function readMessage(socket: Socket, onMessage: (message: unknown) => void): void {
  let text = '';
  socket.setEncoding('utf8');
  socket.on('data', (part: string) => {
    text += part;
    const end = text.indexOf('\n');
    if (end < 0 && text.length < MAX_MESSAGE) return;
    socket.removeAllListeners('data');
    try {
      onMessage(JSON.parse(text.slice(0, end)));
    } catch {
      socket.destroy();
    }
  });
}

/** Passes a command line to the instance at an address. */
export function passCommandLine(
  address: string,
  argv: readonly string[],
  timeoutMs: number,
): Promise<Outcome> {
  return new Promise((resolve) => {
    const socket = createConnection(address);
    const finish = (outcome: Outcome) => {
      clearTimeout(timer);
      socket.destroy();
      resolve(outcome);
    };
    const timer = setTimeout(() => finish('silent'), timeoutMs);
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
      // Any other error, such as a full queue, means that a process listens.
      const isGone = ['ECONNREFUSED', 'ENOENT', 'ENOTSOCK'].includes(codeOf(error) ?? '');
      finish(isGone ? 'gone' : 'silent');
    });
  });
}

const isCommandLine = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((argument) => typeof argument === 'string');

export interface Listener {
  /** Closes all connections and frees the address. */
  close(): Promise<void>;
}

/**
 * Listens for the command lines of later starts. When `answer` resolves with undefined, the connection is
 * closed without an answer.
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
  server.on('error', (error) => console.error('[Instance] Cannot receive later starts any more:', error));
  return {
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const caller of callers) caller.destroy();
      }),
  };
}
