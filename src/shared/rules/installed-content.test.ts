/*
 * Checks which modpack row a server is prepared from, and where the id of its version is found.
 */
import { expect, it } from 'vitest';
import type { RequiredModRow } from '../types/server-record';
import { packVersionOf, serverPackOf } from './installed-content';

/**
 * Without `modScope`, a row applies to both the server and the players.
 */
const row = (fields: Partial<RequiredModRow>): RequiredModRow => ({
  type: 'modpack',
  source: 'curseforge',
  id: '7',
  name: 'Lamps',
  fileName: 'Lamps',
  ...fields,
});
const mod = row({ type: 'mod', versionId: '1' });
const forPlayers = row({ modScope: 'client', versionId: '2' });

it.each<[string, readonly RequiredModRow[], string | undefined]>([
  ['no pack', [mod], undefined],
  [
    "the server's row behind that of the players",
    [forPlayers, row({ modScope: 'server', fileID: '3' })],
    '3',
  ],
  ['a row without a side behind that of the players', [forPlayers, row({ versionId: '4' })], '4'],
  ['only the row of the players', [mod, forPlayers], '2'],
  ['a row of an old version', [row({ type: 'Modpack', versionId: ' ', fileID: '', modVersion: '5' })], '5'],
])('finds the modpack of a server: %s', (_what, rows, version) => {
  // Comparing the version also identifies the chosen row, since each one has its own. In the old
  // row, the blank `versionId` and empty `fileID` are skipped, which leaves `5`.
  const pack = serverPackOf(rows);
  expect(pack && packVersionOf(pack)).toBe(version);
});
