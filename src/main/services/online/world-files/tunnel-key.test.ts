/*
 * Checks that tunnel keys in Geyser settings are blanked without changing other bytes or the
 * file's time, and that a computer's own key gets into incoming settings. The second test needs
 * its order of calls: the first removal sets the mark in the note that makes the second one return
 * at once.
 */
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { putFiles } from '#node/folders/testing/files';
import { insertOwnTunnelKey, removeForeignTunnelKeys, withoutTunnelKey } from './tunnel-key';
import { WorldNotes } from './world-note';

const home = mkdtempSync(join(tmpdir(), 'vezorivarive-keys-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));

const block = (key: string) => `port: 1 # é\nnxs:\n  token: ${key}\n  endpoint: a\n`;

it.each([
  [block('k1'), block("''")],
  [block('"k 1" # mine'), block("'' # mine")],
  ['nxs: { endpoint: a, "token": k1 }', 'nxs: { endpoint: a, "token": \'\' }'],
  ['token:\nport: 1', 'token:\nport: 1'],
])('removes the tunnel key from %j', (settings, expected) => {
  expect(withoutTunnelKey(Buffer.from(settings)).toString()).toBe(expected);
});

it('a computer keeps its own key, and removes keys of other members once', async () => {
  const file = 'plugins/Geyser-Spigot/config.yml';
  putFiles(home, { [file]: block('of the owner'.replaceAll(' ', '-')), incoming: block('theirs') });
  const path = join(home, file);
  const before = Math.floor(statSync(path).mtimeMs);
  const note = new WorldNotes(home).of('cove');
  await removeForeignTunnelKeys(home, note);
  expect([readFileSync(path, 'utf8'), Math.floor(statSync(path).mtimeMs)]).toEqual([block("''"), before]);

  // As a replacement string, `$&` would insert the matched text, so this key survives only through
  // a replacer function.
  putFiles(home, { [file]: block('own$&') });
  await removeForeignTunnelKeys(home, note);
  await insertOwnTunnelKey(path, join(home, 'incoming'));
  expect(readFileSync(join(home, 'incoming'), 'utf8')).toBe(block('own$&'));
});
