/*
 * Checks the pure rules behind backups as tables of input and expected result, without a service
 * or files. They cover how sizes and archive names are read, which paths a backup leaves out and a
 * restore keeps, and what the console output of a game says about its saves. The rows that must
 * not match matter as much as the others: they hold names that users choose and chat lines that
 * imitate the game.
 */
import { expect, test } from 'vitest';
import { formatBackupSize, isUnfinishedBackup } from '#node/backup-files';
import { isExcludedFromBackups, isKeptByRestore } from './exclusions';
import { confirmsSave, parseSavedLengths } from './save-barrier';
import { worldEventIn } from './world-writes';

// The unit is chosen before rounding: 1,048,575 bytes are one short of a megabyte, so they stay in
// KB and round up to 1024. One decimal remains at most, which turns 3.25 into 3.3.
test.each([
  [0, '0 B'],
  [500, '500 B'],
  [1536, '1.5 KB'],
  [1_048_575, '1024 KB'],
  [1024 ** 3, '1 GB'],
  [3.25 * 1024 ** 4, '3.3 TB'],
])('a size of %d', (bytes, text) => expect(formatBackupSize(bytes)).toBe(text));

// Files that match are deleted before the next backup. The prefix `temp-` alone must therefore not
// be enough, or a user's own `temp-castle.zip` would be lost.
test.each([
  ['temp-backup-2026-08-01T10-11-12-345Z-manual.zip', true],
  ['temp-castle.zip', false],
  ['temp-backup of the castle-manual.zip', false],
])('%s is an unfinished backup: %s', (name, isSo) => expect(isUnfinishedBackup(name)).toBe(isSo));

// A slash at the end marks a folder, so `logs/` is left out while a file named `logs` is archived.
// The two results differ for `world/session.lock`: it is not archived, but a restore does not keep
// it either. The last rows name the world like an excluded folder, and then the world wins.
test.each<[path: string, leftOut: boolean, kept: boolean, world?: string]>([
  ['logs/', true, true],
  ['plugins/X/logs/', true, true],
  ['logs', false, false],
  ['world/lost+found/', true, true],
  ['world/catalogs/', false, false],
  ['hs_err_pid12.log', true, true],
  ['old.log.gz', true, true],
  ['my.logic', false, false],
  ['backup-1-manual.zip', true, true],
  ['backup-1.zip', false, false],
  ['.vezorivarive/resource-pack.zip', true, true],
  ['.vezorivarive/installed-content.json', false, false],
  ['session.lock', true, true],
  ['world/session.lock', true, false],
  ['world/.DS_Store', true, false],
  ['worlds/Bedrock level/db/000005.log', false, false],
  ['worlds/Bedrock level/latest.log', true, true],
  ['debug/', false, false, 'debug'],
  ['logs/', true, true, 'debug'],
  ['logs/', false, false, 'Logs'],
  ['logs/', false, false, 'logs/first'],
  ['worlds/logs/', false, false, 'logs'],
  ['backups/', false, false, 'backups'],
  ['backups/before the war.zip', true, true, 'backups'],
])(
  '%s is excluded from backups: %s, kept by a restore: %s; the world is %s',
  (path, leftOut, kept, world) => {
    expect([isExcludedFromBackups(path, world ?? 'world'), isKeptByRestore(path, world ?? 'world')]).toEqual([
      leftOut,
      kept,
    ]);
  },
);

// The message has to fill the rest of its line after the prefix of the log. Players can write the
// same words in the chat, and taking those for a confirmation would start the archive before the
// world is saved.
test.each([
  ['[12:34:56] [Server thread/INFO]: Saved the game', true],
  ['[12:34:56] [Server thread/INFO] [minecraft/DedicatedServer]: Saved the world', true],
  [
    '[05Jan2024 12:34:56.789] [Server thread/INFO] [net.minecraft.server.MinecraftServer/]: Saved the game',
    true,
  ],
  ['[12:34:56] [Server thread/INFO] (Minecraft) Saved the game', true],
  ['\x1b[33m[12:34:56 INFO]: \x1b[0mSaved the game\x1b[m', true],
  ['2013-07-01 12:34:56 [INFO] Saved the world', true],
  ['[12:34:55 INFO]: <Eve> hello\r\n[12:34:56 INFO]: Saved the game\r\n[12:34:57 INFO]: Eve left', true],
  ['[12:34:56] [Server thread/INFO]: <Eve> Saved the game', false],
  ['[12:34:56] [Server thread/INFO]: [Not Secure] <Eve> Saved the game', false],
  ['[12:34:56 INFO]: Eve: Saved the game', false],
  ['[12:34:56 INFO]: * Eve Saved the game', false],
  ['[12:34:56 INFO]: Saved the game, says Eve', false],
])('%s: the game has confirmed its save: %s', (output, expected) => {
  expect(confirmsSave(output)).toBe(expected);
});

test('parses the file list of a Bedrock server only when it is complete', () => {
  // The world is called `A: b, c`, so its name contains both separators of the list. Splitting at
  // each comma or colon would tear the paths apart.
  const list =
    'Data saved. Files are now ready to be copied.\r\nA: b, c/db/000050.ldb:1281520, A: b, c/level.dat:0';
  // Without a line end the last number may be cut off, as when `1281520` has arrived only as
  // `128`.
  expect(parseSavedLengths(list)).toBeUndefined();
  expect(parseSavedLengths(`Saving...\r\n${list}\r\n`)).toEqual(
    new Map([
      ['worlds/A: b, c/db/000050.ldb', 1_281_520],
      ['worlds/A: b, c/level.dat', 0],
    ]),
  );
});

// A name with a colon inside the brackets, as in `[Mara: …]`, is the game's report of a command
// that Mara gave. `[Eve]` or `[WorldEdit]` in front of the text is not, and yields no event.
test.each([
  ['[12:34:56] [Server thread/INFO]: Stopping the server', 'stops'],
  ['[12:34:56 INFO]: Stopping server', 'stops'],
  ['[12:34:56] [Server thread/INFO]: [Mara: Stopping the server]', 'stops'],
  ['[2025-04-05 06:07:08:123 INFO] Server stop requested.', 'stops'],
  ['[12:34:56] [Server thread/INFO]: [Mara: Automatic saving is now enabled]', 'saves'],
  ['[12:34:56] [Server thread/INFO]: Saving the game (this may take a moment!)', 'saves'],
  ['2013-07-01 12:34:56 [INFO] Turned on world auto-saving', 'saves'],
  ['Changes to the world are resumed.', 'saves'],
  ['[12:34:56] [Server thread/INFO]: [Mara: Saved the game]', 'has saved'],
  ['[12:34:56] [Server thread/INFO]: Starting minecraft server version 1.21.1', 'starts'],
  ['[12:34:56] [Server thread/INFO]: <Eve> Stopping the server', undefined],
  ['[12:34:56] [Server thread/INFO]: [Eve] Saved the game', undefined],
  ['[12:34:56 INFO]: [WorldEdit] Saving the game', undefined],
  ['[12:34:56 INFO]: Automatic saving is now disabled', undefined],
])('%s: the game %s', (line, event) => expect(worldEventIn(line)).toBe(event));
