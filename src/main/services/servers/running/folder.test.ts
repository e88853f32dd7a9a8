/*
 * Tests two preparations for a run: the rotation of the game's log in a temporary folder, and the
 * rule that decides whether a server needs Floodgate.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import type { SelectedPlugin, StoredServer } from '#shared/types/server-record';
import { ensureCleanLogs } from './current-log';
import { needsFloodgate, withFloodgate } from './floodgate';

it('starts an empty log and keeps the last ones, including the log of a crash', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-logs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const logs = join(folder, 'logs');
  // Each run gets a fixed time and leaves a text behind, which the next run has to move away.
  const run = async (minute: number, text: string) => {
    await ensureCleanLogs(folder, new Date(Date.UTC(2025, 0, 1, 12, minute)));
    expect(readFileSync(join(logs, 'latest.log'), 'utf8')).toBe('');
    writeFileSync(join(logs, 'latest.log'), text);
  };
  await run(0, 'first');
  await run(1, '');
  await run(2, 'third');
  // Minute 1 moved 'first' and left an empty log. Minute 2 found nothing to keep, so there is no
  // file for it.
  expect(readdirSync(logs)).toEqual(['latest-2025-01-01T12-01-00-000Z.log', 'latest.log']);
  for (let minute = 3; minute < 15; minute++) await run(minute, `at ${minute}`);
  // Twelve more runs make 13 old logs; the ten newest stay, plus `latest.log`.
  expect(readdirSync(logs)).toHaveLength(11);
  // The name carries the time of the run that moved the log, so the text of minute 13 is under
  // minute 14.
  expect(readFileSync(join(logs, 'latest-2025-01-01T12-14-00-000Z.log'), 'utf8')).toBe('at 13');

  rmSync(logs, { recursive: true });
  // A folder that is not empty takes the log's place; writing the new log would fail if it were
  // not moved.
  mkdirSync(join(logs, 'latest.log', 'in-the-way'), { recursive: true });
  await expect(ensureCleanLogs(folder)).resolves.toBeUndefined();
});

// Plugins must match as a whole, so 'geyserutils' does not count, while for mods a part of the
// file name is enough, in any case.
it.each([
  ['paper', ['geyser'], [], true],
  ['paper', ['geyser', 'floodgate'], [], false],
  ['paper', ['floodgate'], [], false],
  ['paper', ['geyserutils'], [], false],
  ['paper', ['geyser', 'floodgate-skins'], [], true],
  ['paper', [], ['Geyser-Fabric.jar'], true],
  ['paper', ['geyser'], ['floodgate.jar'], false],
  ['fabric', ['geyser'], [], false],
  ['paper', [], [], false],
] as const)('%s with plugins %j and mods %j needs Floodgate: %s', (serverType, plugins, mods, expected) => {
  const server = {
    serverType,
    selectedPlugins: plugins.map((slug) => ({ slug }) as SelectedPlugin),
    required_mods: mods.map((fileName) => ({ fileName })) as unknown as StoredServer['required_mods'],
  };
  expect(needsFloodgate(server)).toBe(expected);
  // Adding Floodgate must settle the need in every row, also where there was none.
  expect(needsFloodgate({ ...server, ...withFloodgate(server) })).toBe(false);
});
