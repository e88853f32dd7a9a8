/*
 * Checks which file a request address leads to, which headers come with the answer, and which
 * unencrypted origins enter the page's policy. Requests go straight to PageServer.answer without a
 * browser, against a temporary folder that also has files beside the served one. That folder is
 * filled once before the tests and deleted after them.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { contentSecurityPolicy, ORIGIN, PageServer, unencryptedOrigins } from './page-server';

let home: string;
beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), 'page-server-test-'));
  await mkdir(join(home, 'page', 'assets'), { recursive: true });
  await mkdir(join(home, 'page-old'));
  // Each file contains its own name, so the body of an answer shows which file was read.
  for (const name of ['page/index.html', 'page/assets/ü 1.js', 'secret.txt', 'page-old/secret.txt']) {
    await writeFile(join(home, name), name);
  }
});
afterAll(() => rm(home, { recursive: true, force: true }));

// An encoded slash survives the parsing of the address and separates folders only once decoded, so
// '/..%2fpage-old/secret.txt' leads to 'page-old' beside 'page'. That path also begins with the
// text of the served folder, and only the separator at the end of the server's root keeps it out.
test.each([
  ['/', 200, 'text/html; charset=utf-8', 'page/index.html'],
  ['/assets/%C3%BC%201.js?v=1', 200, 'text/javascript; charset=utf-8', 'page/assets/ü 1.js'],
  ['/assets/', 404],
  ['/assets', 404],
  ['/nothing.png', 404],
  ['/%2e%2e/secret.txt', 404],
  ['/..%2fsecret.txt', 404],
  ['/..%2fpage-old/secret.txt', 404],
  ['/%2fetc/hostname', 404],
  ['/index.html%00.js', 404],
  ['/%ff', 404],
])('answers %s with %i', async (path, status, type = 'text/plain; charset=utf-8', body = 'Not found') => {
  const answer = await new PageServer(join(home, 'page'), 'the policy').answer(`${ORIGIN}${path}`);
  expect([answer.status, answer.headers['content-type'], String(answer.body)]).toEqual([status, type, body]);
  expect(answer.headers['content-security-policy']).toBe('the policy');
});

test('serves a page from memory after its files were deleted', async () => {
  const folder = join(home, 'replaced');
  await mkdir(join(folder, 'assets'), { recursive: true });
  await writeFile(join(folder, 'assets', 'dialog.js'), 'dialog');
  const server = new PageServer(folder, '');
  await server.cacheFiles();
  await rm(folder, { recursive: true });
  expect(String((await server.answer(`${ORIGIN}/assets/dialog.js`)).body)).toBe('dialog');
});

test('allows unencrypted services only if they are in the settings', () => {
  const settings = {
    backend: { url: 'http://127.0.0.1:5000/api', key: '' },
    probes: ['https://a.b', 'http://c:1/'],
  };
  expect(unencryptedOrigins(settings)).toEqual(['http://127.0.0.1:5000', 'http://c:1']);
  expect(contentSecurityPolicy(['http://c:1'])).toMatch(
    /img-src [^;]* http:\/\/c:1;.*connect-src [^;]* http:\/\/c:1;/,
  );
  // 'https:' does not contain 'http:', so only an unencrypted source would fail this.
  expect(contentSecurityPolicy()).not.toContain('http:');
});
