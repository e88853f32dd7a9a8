import type { Socket } from 'node:net';
import { application } from '../../application';
import { ORIGIN } from './page-server';
import type { Display } from './switches';

/** The document that the browser loads at its start, before the page. */
export interface StartPage {
  readonly url: string;
  /** Call when the page has replaced the start page. */
  close(): void;
}

/**
 * Shown where the window is visible before the page has loaded: it has the page's colour, and the title by
 * which the window is found.
 */
const createColouredPage = (color: string): StartPage => ({
  url: `data:text/html,<title>${application.name}</title><body bgcolor="${encodeURIComponent(color)}">`,
  close: () => {},
});

/**
 * An address on the page's own host that accepts connections but never answers. The page then loads as the
 * first document, in the process that the browser has already started for this host. After a document of
 * another host, the browser would start a second process.
 */
async function createSilentPage(): Promise<StartPage> {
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
  const isHidden = display === 'x11' || display === 'none';
  return isHidden ? createSilentPage().catch(() => createColouredPage(color)) : createColouredPage(color);
}
