import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { codeOf } from './errors';
import { isAlive } from './processes';

/**
 * Names a process in a lock file. The id alone may belong to another program later, especially after a restart of the
 * computer.
 */
export interface ProcessMark {
  readonly pid: number;
  /** Accepts connections as long as the process runs. Missing in files of earlier versions. */
  readonly port?: number;
}

let own: Promise<ProcessMark> | undefined;

export function ownMark(): Promise<ProcessMark> {
  own ??= new Promise((resolve) => {
    const { pid } = process;
    const server = createServer((caller) => caller.destroy());
    server.once('error', () => resolve({ pid }));
    server.listen(0, '127.0.0.1', () => {
      server.unref();
      resolve({ pid, port: (server.address() as AddressInfo).port });
    });
  });
  return own;
}

/** Whether the process that wrote this mark still runs. */
export async function isRunning({ pid, port }: ProcessMark): Promise<boolean> {
  if (!isAlive(pid) || port === undefined) return isAlive(pid);
  const socket = connect(port, '127.0.0.1');
  try {
    await once(socket, 'connect');
    return true;
  } catch (error) {
    return codeOf(error) !== 'ECONNREFUSED';
  } finally {
    socket.destroy();
  }
}
