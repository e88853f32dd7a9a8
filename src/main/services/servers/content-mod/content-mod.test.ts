/*
 * Checks when a server uses the content mod, with a temporary folder as the server and a services
 * file that names the project. The folder is new for each test but shared by the calls within one,
 * so every expectation depends on the files left by the steps before it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';

let serverPath: string;

beforeEach(() => {
  serverPath = mkdtempSync(join(tmpdir(), 'content-mod-'));
  onTestFinished(() => rmSync(serverPath, { recursive: true }));
});

/** Whether a server uses the content mod when it is published as this project. */
async function isOn(change: object, contentModProject = 'content'): Promise<boolean> {
  const file = join(serverPath, 'services.json');
  writeFileSync(file, JSON.stringify({ contentModProject }));
  vi.stubEnv('VEZORIVARIVE_SERVICES', file);
  // Modules are cached, so without the reset the import would return the instance of the previous
  // call, evaluated before this file was written.
  vi.resetModules();
  const { resolveEffectiveVezorivariveContentEnabled } = await import('.');
  const server = {
    id: '1',
    name: 'a',
    serverPath,
    serverType: 'fabric',
    vezorivariveContentEnabled: true,
  } as const;
  return resolveEffectiveVezorivariveContentEnabled({ ...server, ...change });
}

it('keeps the content mod of a world until the user disables it', async () => {
  expect(await isOn({ version: '1.21.1' })).toBe(true);
  expect(await isOn({ version: '1.19.4' })).toBe(false);
  expect(await isOn({ version: '1.21.1' }, '')).toBe(false);
  const note = join(serverPath, 'vezorivarive', 'content-mod.json');
  mkdirSync(dirname(note));
  // The note counts by its existence alone, so 1.19.4 is now accepted without a jar.
  writeFileSync(note, '{}');
  expect(await isOn({ version: '1.19.4' })).toBe(true);
  // Without the note, the next result rests on the jar alone.
  rmSync(note);
  mkdirSync(join(serverPath, 'mods'));
  writeFileSync(join(serverPath, 'mods', 'vezorivarive-content-mod.jar'), '');
  expect(await isOn({ version: '1.19.4' })).toBe(true);
  expect(await isOn({ version: '1.21.1' }, '')).toBe(true);
  // The jar is still there, but the user's switch is tested first.
  expect(await isOn({ version: '1.21.1', vezorivariveContentEnabled: false })).toBe(false);
});
