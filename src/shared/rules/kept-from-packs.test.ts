import { expect, it } from 'vitest';
import { keptFromPacks } from './kept-from-packs';

it.each([
  ['Küche', true, true],
  ['ku\u0308che_nether', true, true], // as macOS packs and stores it
  ['Kuche', true, false],
  ['Küche', false, false],
  ['config/a.toml', false, true],
])('packs do not replace %j (folder: %s): %s', (path, isFolder, isKept) => {
  expect(keptFromPacks('level-name=Küche\n')(path, isFolder)).toBe(isKept);
});
