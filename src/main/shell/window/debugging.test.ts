/*
 * Puts a remote debugging switch on this process's command line, opens a real window and connects
 * a Playwright client to it over a local port. The client reads, types, reloads and disconnects
 * while the host keeps its own connection. The page reports back through `setup.log`, which is
 * compared as a whole at the end.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openTestWindow, until } from './testing/setup';

// The command line is read when the application is loaded. With port 0 the browser chooses a free port.
vi.hoisted(() => process.argv.push('--remote-debugging-port=0'));

test('lets a test client control the real window at the same time as the host', async () => {
  const setup = await openTestWindow({
    'index.html': '<!doctype html><input><script src="/app.js"></script>',
    'app.js': `document.querySelector('input').oninput = (event) => bridge.say('typed', event.target.value)`,
  });
  onTestFinished(() => setup.end());
  // The first line of this file is the port. A failed read gives `undefined`, because the file may
  // not exist yet.
  const port = await until(() =>
    readFile(join(setup.home, 'profile/DevToolsActivePort'), 'utf8').then(
      (text) => text.split('\n')[0],
      () => undefined,
    ),
  );
  const client = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const [page] = client.contexts()[0]?.pages() ?? [];
  expect(await page?.title()).toBe('VezorIvarive v1');
  await page?.fill('input', 'hello');
  // Waits for the message before the reload, which would otherwise race with it.
  await until(() => setup.log.includes('typed hello'));
  await page?.reload();
  await page?.screenshot();
  await client.close();
  // The host must still get answers after the client has disconnected.
  expect(await setup.evaluate('1 + 1')).toBe(2);
  expect(setup.log).toEqual(['(loaded)', 'typed hello', '(loaded)']);
});
