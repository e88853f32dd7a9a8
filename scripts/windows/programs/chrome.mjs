// Replaces a browser for Windows: the browser of Linux shows the page, and this program passes on its pipes.
import { connect, Socket } from 'node:net';

const connection = connect(Number(process.env.CHROME_BRIDGE), '127.0.0.1');
connection.write(`${JSON.stringify({ args: process.argv.slice(2) })}\n`);
const fromHost = new Socket({ fd: 3, readable: true, writable: false });
const toHost = new Socket({ fd: 4, readable: false, writable: true });
fromHost.pipe(connection);
connection.pipe(toHost);
for (const stream of [fromHost, toHost, connection]) {
  stream.on('error', () => {}).on('close', () => process.exit());
}
