/*
 * Checks which row a join ends up with when the server is read again: the fresh one, none, the
 * known one after a failed read, or a rejection when the known row lacks its mods.
 */
import { expect, it, vi } from 'vitest';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { readCurrentServer } from './current-options';

const row = { id: 'cove', required_mods: [] } as unknown as CloudServerRow;
const current = { ...row, version: '1.21.8' };
const { required_mods: _, ...listed } = row;

it.each<[string, CloudServerRow, fetched: readonly CloudServerRow[] | undefined, unknown]>([
  ['the row that its owner has changed', row, [current], current],
  ['nothing if the server is gone', row, [], undefined],
  ['the known row if the backend does not answer', row, undefined, row],
  ['a failure if the mods are unknown', listed as CloudServerRow, undefined, 'failure'],
])('a join uses %s', async (_what, known, fetchedEntries, expected) => {
  const answer = fetchedEntries ? { success: true, data: { fetchedEntries } } : { success: false };
  vi.stubGlobal('window', { hostBridge: { supabase: { fetchWithCache: async () => answer } } });
  // A rejection becomes the string 'failure', so that one table can hold results and failures
  // alike.
  expect(await readCurrentServer(known).catch(() => 'failure')).toEqual(expected);
});
