import type { Socket } from 'node:net';
import { application } from '../../application';
import { ORIGIN } from './page-server';
import type { Display } from './switches';

/** What a browser opens by itself, until it is told where the page is. */
export interface StartPage {
  readonly url: string;
  /** Called when the page has taken its place. */
  close(): void;
}

/** Where a window can be seen before the page is there, it has the page's colour, and the name that it is found by. */
const coloured = (color: string): StartPage => ({
  url: `data:text/html,<title>${application.name}</title><body bgcolor="${encodeURIComponent(color)}">`,
  close: () => {},
});

/**
 * An address on the page's own host that takes the browser's question and never answers. The page comes before any
 * other document then, in the process that the browser has already started for this host. After a document from
 * elsewhere it would start a second one.
 */
async function silent(): Promise<StartPage> {
  const { createServer } = await import('node:net');
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on('error', () => {}).on('close', () => sockets.delete(socket));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  server.unref();
  const address = server.address();
  return {
    url: `${ORIGIN}:${typeof address === 'object' ? address?.port : ''}/`,
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}

export async function openStartPage(display: Display, color: string): Promise<StartPage> {
  const isUnseen = display === 'x11' || display === 'none';
  return isUnseen ? silent().catch(() => coloured(color)) : coloured(color);
}
