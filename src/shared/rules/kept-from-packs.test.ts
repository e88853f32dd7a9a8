/*
 * Checks the two rules for installing packs: which paths of the server a pack must not replace,
 * and which paths it may not bring at all. The first depends on the server's level name and on a
 * callback that tells which folders hold a world; the second looks at the path alone.
 */
import { expect, it } from 'vitest';
import { isRefusedFromPacks, keptFromPacks } from './kept-from-packs';

it.each([
  ['Küche', true, true],
  ['ku\u0308che_nether', true, true], // as macOS packs and stores it
  ['Kuche', true, false],
  ['Küche', false, false],
  ['config/a.toml', false, true],
])('packs do not replace %j (folder: %s): %s', (path, isFolder, isKept) => {
  // The callback denies every folder, so only the level name can mark one as a world here.
  expect(keptFromPacks('level-name=Küche\n', () => false)(path, isFolder)).toBe(isKept);
});

// The first two rows match the played world despite different spelling. The last two are worlds
// that are not played: "older_nether" is kept because its name without the suffix is "older",
// which the callback accepts.
it.each([
  ['./world', 'World'],
  ['worlds//home/', 'worlds/home'],
  ['new', 'older'],
  ['new', 'older_nether'],
])('packs do not replace a world when the server plays %j: %j', (played, path) => {
  expect(keptFromPacks(`level-name=${played}\n`, (folder) => folder === 'older')(path, true)).toBe(true);
});

// Player lists are refused only at the top of the server folder, so "Ops.json" is refused in any
// case of letters but "config/ops.json" is not.
it.each([
  ['.vezorivarive/installed-content.json', true],
  ['.VezorIvarive-work.json', true],
  ['world/.vezorivarive-game-rules.json', true],
  ['.mc_server-restored-links.json', true],
  ['plugins/vezorivarive-restore-swap-1.json', true],
  ['old-server-1/', true],
  ['.quorl-modpack-prep/', true],
  ['vezorivarive/', true],
  ['vezorivarive/scheduled-tasks.json', true],
  ['scheduled-tasks.json', true],
  ['backups/backup-2026-01-01T00-00-00-000Z-automatic.zip', true],
  ['Ops.json', true],
  ['white-list.txt', true],
  ['permissions.json', true],
  ['mods/vezorivarivemod-1.0.jar', false],
  ['config/vezorivarive/a.toml', false],
  ['config/ops.json', false],
  ['old-server-notes.txt', false],
  ['backups/', false],
])('packs may not bring %j: %s', (path, isRefused) => {
  expect(isRefusedFromPacks(path)).toBe(isRefused);
});
