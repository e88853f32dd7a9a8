/*
 * Tests uploads and downloads against a local storage that can delay, stall, slow down or refuse
 * its answers. The number of recorded requests shows how often a transfer was repeated, and the
 * content shows that it still arrived whole. The first test counts requests from the start of the
 * file, so it has to stay first.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { StandIn } from '../../../../../sandbox/stand-in';
import { createContentHash } from '../world-files';
import { fetchFile, storeObject, UnpackLimit } from './storage';

const folder = mkdtempSync(join(tmpdir(), 'storage-'));
const content = randomBytes(3_000_000);
const hash = createContentHash().update(content).digest('base64url');
/**
 * The sizes of accepted uploads only; a refused one leaves no entry.
 */
const stored: number[] = [];
/** The next answers to uploads. */
const refusals: number[] = [];
const storage = new StandIn('storage', {
  'PUT /file': ({ body }) => {
    // With no refusal left, the upload is accepted.
    const status = refusals.shift();
    if (status) return { status };
    stored.push(body.length);
    return {};
  },
  'GET /file': { body: gzipSync(content) },
  'GET /zeros': { body: gzipSync(Buffer.alloc(3_000_000)) },
});
const { signal } = new AbortController();
const SILENCE_MS = 1000;
const options = { signal, limit: new UnpackLimit() };

beforeAll(() => storage.start());
afterAll(async () => {
  await storage.stop();
  rmSync(folder, { recursive: true });
});

it('repeats an inactive transfer, but not a slow one', async () => {
  const packed = join(folder, 'packed');
  writeFileSync(packed, content);
  const file = { objectName: 'file.gz', packed, size: content.length, sha1: '' };
  const place = { uploadUrl: `${storage.url}/file` };
  // The first answer would take a minute, far beyond the allowed second of silence, so the upload
  // is sent again: two requests, but one stored file.
  storage.behave({ delayMs: 60_000, times: 1 });
  await storeObject(file, place, async () => [place], { signal, silenceMs: SILENCE_MS });
  expect([storage.requests.length, stored]).toEqual([2, [content.length]]);

  const fetched = join(folder, 'fetched');
  // Both the direct unpacking and the first download to the disk stall after 10,000 bytes. The
  // third request finishes the file, which raises the count from 2 to 5.
  storage.behave({ stallAfter: 10_000, times: 2 });
  expect(await fetchFile(`${storage.url}/file`, fetched, { ...options, silenceMs: SILENCE_MS })).toBe(hash);
  expect([readFileSync(fetched).equals(content), storage.requests.length]).toEqual([true, 5]);
  // The whole file takes about a second, but data keeps flowing, so a single request is enough.
  storage.behave({ bytesPerSecond: 3_000_000 });
  expect(await fetchFile(`${storage.url}/file`, fetched, { ...options, silenceMs: SILENCE_MS })).toBe(hash);
  expect([readFileSync(fetched).equals(content), storage.requests.length]).toEqual([true, 6]);
  expect(await fetchFile(`${storage.url}/other`, fetched, options)).toBe(undefined);
});

it('stops a download that is far larger when unpacked, also in several files', async () => {
  const limit = new UnpackLimit(4_000_000);
  const fetch = (name: string, target: string) =>
    fetchFile(`${storage.url}/${name}`, join(folder, target), { signal, limit });
  // The zeros pack to a few kilobytes, of which 200 times the size is allowed. One file therefore
  // stays below the limit of 4,000,000, and a second one under the same limit exceeds it.
  await fetch('zeros', 'first.mca');
  await expect(fetch('zeros', 'second.mca')).rejects.toThrow('second.mca would need far more room');
  // The unpacking stops midway instead of checking the size at the end.
  expect(statSync(join(folder, 'second.mca')).size).toBeLessThan(3_000_000);
});

// A refused address is replaced, but a new one that is refused at once ends the upload. A 503 in
// between lifts that: 403, 503, 403 renews twice, while 503, 403, 403 renews once and fails.
it.each([
  ['after an interruption', [503, 403], 1, true],
  ['before and after an interruption', [403, 503, 403], 2, true],
  ['only once when the new one is refused too', [503, 403, 403], 1, false],
])('requests a new upload address %s', async (_, answers, renewals, isStored) => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
  const file = { objectName: 'file.gz', packed: Buffer.from('x'), size: 1, sha1: '' };
  const place = { uploadUrl: `${storage.url}/file` };
  refusals.push(...answers);
  const renew = vi.fn(async () => [place]);
  const storing = storeObject(file, place, renew, { signal });
  await (isStored ? storing : expect(storing).rejects.toThrow('403'));
  // The empty list proves that every prepared answer was used, and leaves none to the next case.
  expect([refusals, renew.mock.calls.length]).toEqual([[], renewals]);
});
