/*
 * Checks that settings reach level.dat in the Java and Bedrock formats, and that everything else
 * in the file survives. The first tests run mapServerPropertiesToLevelDat on worlds in a temporary
 * server folder and parse the result with an independent NBT library. The last one calls
 * changeTags directly on bytes written by hand, because comparing parsed values would not reveal a
 * changed order or encoding.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync, gzipSync } from 'node:zlib';
import nbt from 'prismarine-nbt';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { bedrockWorldFiles, javaLevel, putFiles } from '../../../../../sandbox/worlds';
import { mapServerPropertiesToLevelDat } from '.';
import { changeTags } from './tag-edit';

/**
 * New for each test, so no world and no note about applied game rules carries over.
 */
let serverPath: string;
beforeEach(() => {
  serverPath = mkdtempSync(join(tmpdir(), 'world-settings-'));
});
afterEach(() => rmSync(serverPath, { recursive: true, force: true }));

const java = () => mapServerPropertiesToLevelDat({ name: 'Alpha', serverPath, serverType: 'paper' });
const levelOf = (world: string) => readFileSync(join(serverPath, world, 'level.dat'));
// biome-ignore lint/suspicious/noExplicitAny: the tests compare the parsed tags without a type
const simple = (bytes: Buffer, format: 'big' | 'little'): any =>
  nbt.simplify(nbt.parseUncompressed(bytes, format));

it('copies changed settings to a Java world once', async () => {
  // "Hard" tests the handling of capitals, and "yes" is not a known true value, so hardcore is
  // expected as 0.
  const settings = ['difficulty=Hard', 'hardcore=yes', 'difficulty-lock=true', 'pvp=false'];
  const level = changeTags(
    javaLevel({ gameType: 1, version: '1.20.4' }),
    [{ path: ['Data', 'GameRules', 'pvp'], value: 'true' }],
    false,
  );
  // The world name looks like a number; read as one, it would lead to a folder "1.2".
  putFiles(serverPath, {
    'server.properties': ['level-name=1.20', 'enable-command-block=true', ...settings].join('\n'),
    '1.20/level.dat': gzipSync(level),
  });
  expect(await java()).toBe(true);
  expect(simple(gunzipSync(levelOf('1.20')), 'big')).toEqual({
    Data: {
      GameType: 1,
      allowCommands: 0,
      Version: { Name: '1.20.4', Id: 3700 },
      GameRules: { pvp: 'true' }, // operators change it in the game
      hardcore: 0,
      IsHardcore: 0,
      Difficulty: 3,
      difficulty: 'hard',
      DifficultyLocked: 1,
      difficulty_settings: { hardcore: 0, difficulty: 'hard', locked: 1 },
    },
  });
  // A rewritten file would get a new time or inode, so equal values show that the second call left
  // it alone.
  const { mtimeMs, ino } = statSync(join(serverPath, '1.20', 'level.dat'));
  expect(await java()).toBe(false);
  expect(statSync(join(serverPath, '1.20', 'level.dat'))).toMatchObject({ mtimeMs, ino });
});

it('copies changed settings to a Bedrock world', async () => {
  const world = putFiles(join(serverPath, 'worlds', 'Castle'), bedrockWorldFiles({ gameType: 2 }));
  const rest = 'unknown bytes';
  // Adds bytes after the length that the header states, which the rewrite has to carry over behind
  // the new end.
  writeFileSync(join(world, 'level.dat'), Buffer.concat([levelOf('worlds/Castle'), Buffer.from(rest)]));
  const properties = 'level-name=Castle\ndifficulty=2\nallow-flight=true\nenable-command-block=false\n';
  const bedrock = () => mapServerPropertiesToLevelDat({ name: 'B', serverPath, serverType: 'bedrock' });
  putFiles(serverPath, { 'server.properties': properties });
  expect(await bedrock()).toBe(true);
  const file = levelOf('worlds/Castle');
  // The header takes 8 bytes, and its second number is the length of the tags.
  const end = 8 + file.readInt32LE(4);
  expect(file.readInt32LE(0)).toBe(10);
  expect(file.toString('utf8', end)).toBe(rest);
  expect(simple(file.subarray(8, end), 'little')).toEqual({
    GameType: 2,
    cheatsEnabled: 0,
    Difficulty: 2,
    difficulty: 2,
    abilities: { mayfly: 1 },
    commandblocksenabled: 0,
  });

  // An operator changes the rule in the game, and the user later in the application.
  const rule = () => simple(levelOf('worlds/Castle').subarray(8, end), 'little').commandblocksenabled;
  // Replaces one byte with another, so the length in the old header and the value of end stay
  // valid.
  const inGame = changeTags(file.subarray(8, end), [{ path: ['commandblocksenabled'], value: 1 }], true);
  writeFileSync(join(world, 'level.dat'), Buffer.concat([file.subarray(0, 8), inGame]));
  // The note in the world says that "false" was already applied, so the unchanged property does
  // not overrule the operator's 1.
  expect([await bedrock(), rule()]).toEqual([false, 1]);
  putFiles(serverPath, { 'server.properties': properties.replace('block=false', 'block=true') });
  // "true" differs from the noted "false" and counts as a change, but the world already holds 1.
  // The file stays as it is, and only the note becomes "true".
  expect([await bedrock(), rule()]).toEqual([false, 1]);
  putFiles(serverPath, { 'server.properties': properties });
  // Now "false" differs from the noted "true", so the rule is written and the file changes.
  expect([await bedrock(), rule()]).toEqual([true, 0]);
});

it.each([
  ['a missing world', 'level-name=new\ndifficulty=hard', 'new/region/r', false],
  ['a world outside the server', 'level-name=../outside\ndifficulty=hard', 'x', false],
  ['the server itself', 'level-name=.\ndifficulty=hard', 'level.dat', false],
  ['no settings', '', 'world/level.dat', false],
  ['a damaged file', 'difficulty=hard', 'world/level.dat', 'worldSettingsNotTaken'],
])('does not change %s', async (_, properties, file, outcome) => {
  // Only the tags are cut off, while the gzip data around them is whole. Unpacking succeeds, and
  // the error comes from reading the tags.
  const damaged = gzipSync(javaLevel().subarray(0, 30));
  putFiles(serverPath, { 'server.properties': properties, [file]: damaged });
  // Turns a rejection into its failure code, so the table can hold either false or a code as the
  // outcome.
  const answer = await java().catch((error) => error.failure.code);
  expect(answer).toBe(outcome);
  expect(readFileSync(join(serverPath, file)).equals(damaged)).toBe(true);
});

// Limited to Linux because the helper program takes its lock with Python's fcntl module.
it.runIf(process.platform === 'linux')('does not write to a world that a game has open', async () => {
  const level = gzipSync(javaLevel());
  putFiles(serverPath, {
    'server.properties': 'difficulty=hard',
    'world/level.dat': level,
    'world/session.lock': '',
  });
  const lock = join(serverPath, 'world', 'session.lock');
  // Locks of this kind belong to a process, so another process has to hold it. The program reports
  // the lock and then waits for a line of input.
  const program = `import fcntl; f = open(${JSON.stringify(lock)}, 'w'); fcntl.lockf(f, fcntl.LOCK_EX); print('open', flush=True); input()`;
  const game = spawn('python3', ['-c', program]);
  // The output comes only after the lock is taken; calling earlier could find the world still
  // free.
  await once(game.stdout, 'data');
  await expect(java()).rejects.toMatchObject({ failure: { code: 'worldSettingsNotTaken' } });
  expect(levelOf('world').equals(level)).toBe(true);
  game.stdin.end('\n');
  // The lock ends with the process, so the next call has to wait for the exit.
  await once(game, 'exit');
  expect(await java()).toBe(true);
});

/** Tags of every type, including values that NBT libraries change when they write them. */
const hex = (text: string) => Buffer.from(text.replaceAll(/\s/g, ''), 'hex');
/**
 * The start of a tag in hexadecimal: type, name length and name. The length is fixed at 1, so the
 * name must be a single ASCII character.
 */
const NAMED = (type: string, letter: string) => `${type} 0001 ${Buffer.from(letter).toString('hex')}`;
/**
 * The root compound is left open, and each test document adds its own end mark. The names 7 and 3
 * stand in this order because a JavaScript object would list 3 first.
 */
const BEFORE = `0a 0000
  ${NAMED('08', 'n')} 0008 c080 eda0bdedb880
  ${NAMED('01', '7')} 01  ${NAMED('01', '3')} 01
  ${NAMED('05', 'f')} 7fa00001  ${NAMED('06', 'd')} 3ff0000000000000  ${NAMED('04', 'l')} ffffffffffffffff
  ${NAMED('07', 'b')} 00000002 0102  ${NAMED('0b', 'i')} 00000001 00000009  ${NAMED('0c', 'g')} 00000001 0000000000000009
  ${NAMED('09', 'e')} 00 00000000  ${NAMED('09', 'c')} 0a 00000002 ${NAMED('01', 'x')} 01 00 00
  ${NAMED('09', 's')} 08 00000001 0001 61  ${NAMED('09', 'h')} 02 00000002 0001 0002 `;

it('changes only the bytes of the value', () => {
  const tail = `${NAMED('03', 'z')} 00000004 00`;
  const document = hex(`${BEFORE} ${NAMED('02', 'v')} 0001 ${tail}`);
  const change = (path: string[], value: number | string) => changeTags(document, [{ path, value }], false);
  expect(change(['v'], 3)).toEqual(hex(`${BEFORE} ${NAMED('02', 'v')} 0003 ${tail}`));
  // toBe asks for the same object, since callers recognise an unchanged document by identity.
  expect(change(['v'], 1)).toBe(document);
  // A text cannot go into a number tag, and the next path leads through a tag that is no compound;
  // both leave the document as it is.
  expect(change(['v'], 'hard')).toBe(document);
  expect(change(['v', 'inner'], 1)).toBe(document);
  expect(change(['l'], -1)).toBe(document);
  // A missing tag goes right before the root's end mark. As 300 is neither 0 nor 1, it becomes a
  // 4-byte integer, 0000012c.
  expect(change(['w'], 300)).toEqual(
    Buffer.concat([document.subarray(0, -1), hex(`${NAMED('03', 'w')} 0000012c 00`)]),
  );
  // Cuts behind the changed value have to fail too, which works because changeTags reads the whole
  // document before it edits.
  for (let length = 0; length < document.length; length++) {
    const cut = document.subarray(0, length);
    expect(() => changeTags(cut, [{ path: ['v'], value: 3 }], false)).toThrow(RangeError);
  }
});
