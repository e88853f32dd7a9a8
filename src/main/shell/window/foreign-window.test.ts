/*
 * Checks windows that show a web site, opened in the browser of one shared test window. A local
 * server answers for several localhost names and notes each request, with the cookies it carried,
 * in `visits`. The tests read that list to learn which pages were reached and what the site still
 * knew about the visitor. The last test destroys the shared window, so a test that opens a foreign
 * window has to come before it.
 */
import { readFile, stat } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { WindowDownload } from '../types';
import { isOnHosts } from './foreign-window';
import { openForeignWindow } from './index';
import { openTestWindow, until } from './testing/setup';

test.each([
  ['https://example.com/a', true],
  ['http://www.EXAMPLE.com:8080/', true],
  ['https://notexample.com/', false],
  ['https://example.com.evil.net/', false],
  ['https://evil.net/?https://example.com/', false],
  ['file://example.com/etc/passwd', false],
  ['no address', false],
])('a foreign window may open %s: %s', (url, may) => {
  expect(isOnHosts(['Example.com'], url)).toBe(may);
});

/** A site that sets cookies, redirects to other hosts and offers a download. */
const visits: string[] = [];
const site = createServer((request, response) => {
  // An entry reads like `shop.localhost/start unknown`. The port is cut off because it differs
  // between runs, and `unknown` stands for a request without cookies.
  visits.push(`${request.headers.host?.split(':')[0]}${request.url} ${request.headers.cookie ?? 'unknown'}`);
  if (request.url === '/mod') {
    response.setHeader('content-disposition', 'attachment; filename="../mod.jar"');
    response.end('a jar');
    return;
  }
  const port = (site.address() as AddressInfo).port;
  // `/start` first tries to leave for another host. Its timer runs only if that navigation is
  // stopped, since a new page would discard it. The popup's address then loads in the same window,
  // and its script goes on to the download.
  const next: Record<string, string> = {
    '/start': `location.href = 'http://elsewhere.localhost:${port}/away'; setTimeout(() => open('/popup'), 200)`,
    '/popup': `setTimeout(() => { location.href = '/mod' }, 200)`,
  };
  const isShop = request.headers.host?.startsWith('shop.');
  response.setHeader('set-cookie', `${isShop ? 'visitor=known' : 'tracker=on'}; max-age=900`);
  response.setHeader('content-type', 'text/html');
  response.end(
    `<!doctype html><title>${request.url}</title><script>${next[request.url ?? ''] ?? ''}</script>`,
  );
});

let setup: Awaited<ReturnType<typeof openTestWindow>>;
beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
  setup = await openTestWindow({ 'index.html': '<!doctype html><p>Hello' });
});
afterAll(async () => {
  await setup.end();
  site.close();
});

test('restores the cookies of a site in the next window, and no others', async () => {
  const { port } = site.address() as AddressInfo;
  const cookieFile = join(setup.home, 'cookies.json');
  const visit = async (host: string, more: object) => {
    // Emptied first, or `find` below could return the entry of an earlier visit.
    visits.length = 0;
    const url = `http://${host}:${port}/plain`;
    const allowedHosts = ['shop.localhost', 'elsewhere.localhost'];
    const window = await openForeignWindow({ url, width: 500, height: 500, allowedHosts, ...more });
    const seen = await until(() => visits.find((one) => one.includes('/plain')));
    // The address arrives before the response, which sets the cookies.
    await until(async () => (await setup.titles()).includes('/plain'));
    await window.close();
    return seen;
  };
  expect(await visit('shop.localhost', { cookieFile })).toContain('unknown');
  expect((await stat(cookieFile)).mode & 0o777).toBe(0o600);
  expect(await visit('shop.localhost', { cookieFile })).toContain('visitor=known');
  // Without a cookie file nothing is restored, although the file from the visits before still
  // exists.
  expect(await visit('shop.localhost', {})).toContain('unknown');
  // Cookies of hosts that are no longer allowed are deleted.
  await visit('elsewhere.localhost', { cookieFile });
  expect(await readFile(cookieFile, 'utf8')).toContain('tracker');
  // `more` is spread last, so this shorter list replaces the default one. The tracker cookie is
  // filtered out when the window closes.
  await visit('shop.localhost', { cookieFile, allowedHosts: ['shop.localhost'] });
  expect(await readFile(cookieFile, 'utf8')).not.toContain('tracker');
});

test('stays on the allowed hosts, reports downloads, and deletes all data when it closes', async () => {
  const { port } = site.address() as AddressInfo;
  const open = () =>
    openForeignWindow({
      url: `http://shop.localhost:${port}/start`,
      width: 500,
      height: 500,
      downloadDir: join(setup.home, 'downloads'),
      allowedHosts: ['shop.localhost'],
    });
  // The second round would begin with `visitor=known` if any cookie of the first window had
  // survived.
  for (const _visit of ['first', 'second']) {
    visits.length = 0;
    const window = await open();
    const downloads: WindowDownload[] = [];
    window.onDownload((download) => downloads.push(download));
    const done = await until(() => downloads.find(({ state }) => state === 'completed'));
    expect(done).toMatchObject({ url: `http://shop.localhost:${port}/mod`, receivedBytes: 5, totalBytes: 5 });
    expect(await readFile(done.path ?? '', 'utf8')).toBe('a jar');
    // No entry for `elsewhere.localhost` may appear. The favicon is left out because the browser
    // requests it by itself.
    expect(visits.filter((visit) => !visit.includes('favicon'))).toEqual([
      'shop.localhost/start unknown',
      'shop.localhost/popup visitor=known',
      'shop.localhost/mod visitor=known',
    ]);
    // The main page and the foreign one. The popup's own window must be gone.
    expect(await setup.pages()).toHaveLength(2);
    await window.close();
    await until(async () => (await setup.pages()).length === 1);
  }

  await expect(
    openForeignWindow({ url: 'file:///etc/passwd', width: 1, height: 1, allowedHosts: ['shop.localhost'] }),
  ).rejects.toThrow('not among');
  // Left open on purpose: `closed` must also resolve when the whole browser ends.
  const last = await open();
  await setup.window.destroy();
  await last.closed;
});
