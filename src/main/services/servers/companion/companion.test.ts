/*
 * Checks in a temporary server folder which condition wins: the user's switch comes before an
 * installed jar, and the jar before the version rule. The expectations run in order, because the
 * jar stays in the folder once it is written.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { resolveEffectiveVezorivariveContentEnabled } from '.';

it('leaves the companion content in a world until the user switches it off', async () => {
  const serverPath = mkdtempSync(join(tmpdir(), 'companion-'));
  onTestFinished(() => rmSync(serverPath, { recursive: true }));
  const server = {
    id: '1',
    name: 'a',
    serverPath,
    serverType: 'fabric',
    vezorivariveContentEnabled: true,
  } as const;
  const isOn = (change: object) => resolveEffectiveVezorivariveContentEnabled({ ...server, ...change });

  expect(await isOn({ version: '1.21.1' })).toBe(true);
  expect(await isOn({ version: '1.19.4' })).toBe(false);
  mkdirSync(join(serverPath, 'mods'));
  // An empty file is enough, because only its existence is checked. It turns the refusal of 1.19.4
  // above into true.
  writeFileSync(join(serverPath, 'mods', 'vezorivarive-content-mod.jar'), '');
  expect(await isOn({ version: '1.19.4' })).toBe(true);
  expect(await isOn({ version: '1.21.1', vezorivariveContentEnabled: false })).toBe(false);
});
