/*
 * Runs `downloadPackFile` against two local servers: one is registered as a service, the other
 * plays an unrelated program on the same computer. The first test covers a download with a
 * matching digest and the refusal of a list without one. The second covers addresses that a pack
 * must not reach, directly or through a redirect, and confirms that the unrelated program received
 * nothing.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startStandIns } from '../../sandbox/services-file';
import { StandIn } from '../../sandbox/stand-in';
import { downloadPackFile } from './pack-download';

const folder = mkdtempSync(join(tmpdir(), 'pack-download-'));
const target = join(folder, 'mod.jar');
const digests = { sha1: createHash('sha1').update('a mod').digest('hex') };

const program = new StandIn('a program on this computer', { 'GET /*': { body: 'a mod' } });
/**
 * The redirect is a function, so `program.url` is read when the route is used and not while this
 * object is built.
 */
const service: StandIn = new StandIn(
  'a service',
  {
    'GET /mod.jar': { body: 'a mod' },
    'GET /moved.jar': () => ({ status: 302, headers: { location: `${program.url}/delete` } }),
  },
  (url) => ({ modrinth: url }),
);
let leave: () => Promise<void>;
beforeAll(async () => {
  leave = await startStandIns(service);
  await program.start();
});
afterAll(async () => {
  await program.stop();
  await leave();
  rmSync(folder, { recursive: true });
});

it('downloads files that a pack lists', async () => {
  await downloadPackFile(`${service.url}/mod.jar`, target, { digests });
  expect(readFileSync(target, 'utf8')).toBe('a mod');
  await expect(downloadPackFile(`${service.url}/mod.jar`, target, { digests: {} })).rejects.toThrow(
    'The pack names no digest of the file',
  );
});

// The addresses are functions because this table is built before `beforeAll` has started the
// servers. The `router.example` row is refused for its plain http, without looking up the name.
it.each([
  ['a program on this computer', () => `${program.url}/delete`],
  ['a redirect to this computer', () => `${service.url}/moved.jar`],
  ['this computer by another address', () => 'https://[::ffff:127.0.0.1]/delete'],
  ['the router', () => 'https://192.168.1.1/reboot'],
  ['a name that could lead to the router', () => 'http://router.example/reboot'],
])('sends no request to %s', async (_what, url) => {
  await expect(downloadPackFile(url(), target, { digests })).rejects.toThrow(
    'Packs must not request files from',
  );
  // An error alone could also follow a request that had already arrived, so the list of requests
  // is checked too.
  expect(program.requests).toEqual([]);
});
