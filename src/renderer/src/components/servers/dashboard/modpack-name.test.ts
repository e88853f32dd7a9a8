import { expect, it } from 'vitest';
import type { RequiredModRow } from '#shared/types/server-record';
import { modpackNameOf } from './modpack-name';

it.each<[string, readonly object[], string | undefined]>([
  [
    'a pack by its name',
    [
      { type: 'mod', name: 'Sodium' },
      { type: 'ModPack', name: ' Sky ' },
    ],
    'Sky',
  ],
  ['a pack that an earlier version named elsewhere', [{ type: 'modpack', modName: 'Sky' }], 'Sky'],
  ['the first pack that has a name', [{ type: 'modpack' }, { type: 'modpack', name: 'Sky' }], 'Sky'],
  ['rows without a type', [{ id: 'sodium' }], undefined],
])('finds %s', (_, rows, name) => {
  expect(modpackNameOf({ required_mods: rows as readonly RequiredModRow[] })).toBe(name);
});
