import { expect, it } from 'vitest';
import {
  createServerId,
  generateDefaultServerName,
  isServerNameDuplicate,
  toServerFolderName,
} from './server-names';

const named = (...names: readonly string[]) => names.map((name, index) => ({ id: `s${index}`, name }));

it.each([
  ['alpha  one ', undefined, true],
  ['Alpha-One', 's0', false],
  ['Alpha', undefined, false],
  ['  ', undefined, false],
])('%j is taken when %s is excluded: %s', (name, excluded, taken) => {
  expect(isServerNameDuplicate(name, named('Alpha-One', ' '), excluded)).toBe(taken);
});

it.each([
  [[], 'Quorl-Server-#00'],
  [named('a', 'b', 'c'), 'Quorl-Server-#03'],
  [named('quorl server-#02', 'Quorl-Server-#03'), 'Quorl-Server-#04'],
  [named(...Array.from({ length: 120 }, (_, index) => `s${index}`)), 'Quorl-Server-#120'],
])('finds a free name', (servers, name) => expect(generateDefaultServerName(servers)).toBe(name));

it.each([
  ['My Server!', 'My-Server_'],
  ['Skyblock+', 'Skyblock_'],
  ['a - b', 'a-b'],
  ['a/../..\\b', 'a_.._.._b'],
  ['v1.20.', 'v1.20'],
  ['..', 'Quorl-Server'],
  ['-_-', 'Quorl-Server'],
  [' ', 'Quorl-Server'],
  ['con', 'con_'],
  ['NUL.txt', 'NUL_.txt'],
  ['Console', 'Console'],
  ['a\0b', 'a_b'],
  ['Fun 🐸', 'Fun'],
  ['👩‍💻 town ❤️‍🔥', 'town-❤️'],
  ['🐸', 'Quorl-Server'],
  ['x'.repeat(300), 'x'.repeat(120)],
  ['日'.repeat(300), '日'.repeat(40)],
  ['Żółw 日本 نیم‌فاصله', 'Żółw-日本-نیم‌فاصله'],
])('converts %j to the folder name %s', (name, folder) => expect(toServerFolderName(name)).toBe(folder));

it('creates ids', () => {
  expect(createServerId(1700000000000, 0.5)).toBe('server-1700000000000-i');
  expect(createServerId()).toMatch(/^server-\d{13}-[0-9a-z]{0,9}$/);
});
