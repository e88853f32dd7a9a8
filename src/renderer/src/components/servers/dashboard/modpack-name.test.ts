/*
 * Checks modpackNameOf against rows of several shapes: the type matches in any letter case, " Sky
 * " is trimmed, and a modpack without a name is passed over for the next one.
 */
import { expect, it } from 'vitest';
import type { RequiredModRow } from '#shared/types/server-record';
import { modpackNameOf } from './modpack-name';

it.each<[string, readonly object[], string | undefined]>([
  [
    'a modpack has its name in the usual field',
    [
      { type: 'mod', name: 'Sodium' },
      { type: 'ModPack', name: ' Sky ' },
    ],
    'Sky',
  ],
  [
    'an earlier version of the application stored the name in another field',
    [{ type: 'modpack', modName: 'Sky' }],
    'Sky',
  ],
  ['the first modpack has no name', [{ type: 'modpack' }, { type: 'modpack', name: 'Sky' }], 'Sky'],
  ['there are only mods', [{ id: 'sodium' }], undefined],
])('reads the name of the modpack when %s', (_, rows, name) => {
  // The cast lets each case list only the fields it needs.
  expect(modpackNameOf({ required_mods: rows as readonly RequiredModRow[] })).toBe(name);
});
