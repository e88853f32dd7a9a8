import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { isMainThread, MessageChannel, parentPort, Worker, workerData } from 'node:worker_threads';
import { openDesk, REQUEST_MESSAGE } from './desk';
import { postMessage } from './functions';

/*
 * What the application needs of Windows and Node.js does not offer: tray icons, dialogs, notifications, the browser's
 * window, shortcuts, the end of the session. A separate program, so that a dialog never holds up the application. One line
 * of JSON is one request, answer or event; `shell/native` is the other side.
 */

const [, , manifest = ''] = process.argv;

/** The main thread only reads requests. Windows wants the other one for its windows. */
async function passRequests(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  const worker = new Worker(fileURLToPath(import.meta.url), { workerData: port2, transferList: [port2] });
  // Its errors end this process, and the application starts a new one.
  const desk = await new Promise<number>((resolve) => worker.once('message', resolve));
  const pass = (line: string | null) => {
    port1.postMessage(line);
    postMessage(desk, REQUEST_MESSAGE, 0, 0);
  };
  createInterface({ input: process.stdin })
    .on('line', pass)
    .on('close', () => pass(null));
}

if (isMainThread) await passRequests();
else openDesk(workerData, manifest, (desk) => parentPort?.postMessage(desk));
