/*
 * Checks the functions that split, quote and compare arguments directly, and
 * rewriteManagedStartScript against real files. Before each test a fresh temporary folder receives
 * a loader's argument file, and afterwards the folder is deleted. The rewrite helper puts a script
 * there, updates it, and returns the answer together with the text read back, because the returned
 * command and the saved line can differ. A refusal shows as an undefined answer and an unchanged
 * text.
 */
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isManagedStartScript } from '#shared/rules/launch-files';
import {
  hasConflictingXXFlag,
  managedStartScript,
  quoteScriptArg,
  rewriteManagedStartScript,
  tokenizeScriptLine,
} from './start-script';

const MARK = '# VezorIvarive managed startup script';
/** Switches off Java's fast Base64 code, which is faulty on some processors. */
const MITIGATION = '-XX:-UseBASE64Intrinsics';

// The mark counts on the first line or directly below a shebang, in any letter case and behind #
// or ::. A blank line before it, text behind it or an earlier command makes the script the user's
// own.
test.each([
  [`${MARK}\njava`, true],
  [`#!/bin/sh\r\n${MARK.toUpperCase()}`, true],
  [':: vezorivarive managed startup script\r\njava', true],
  [`#!/bin/sh\n\n${MARK}\njava`, false],
  [`${MARK} 2\njava`, false],
  [`echo\n${MARK}\n`, false],
])('%j is managed: %s', (text, isManaged) => {
  expect(isManagedStartScript(text)).toBe(isManaged);
});

// In the sh row, "a b"'c d' has no space between its quoted parts and gives the one word a bc d,
// while "" gives an empty word. Inside double quotes \\ and \" lose a backslash, but \n keeps it.
// In the bat row, backslashes and the apostrophe are plain characters.
test.each([
  ['sh', ` java  "a b"'c d' "" 'say "x"' "\\\\ \\" \\n" `, ['java', 'a bc d', '', 'say "x"', '\\ " \\n']],
  ['bat', String.raw`"C:\Program Files\java.exe" it's`, [String.raw`C:\Program Files\java.exe`, "it's"]],
] as const)('splits a line for %s', (kind, line, words) => {
  expect(tokenizeScriptLine(line, kind)).toEqual(words);
  expect(tokenizeScriptLine(line, kind).length).toBe(words.length);
});

test('refuses lines that a shell would interpret', () => {
  for (const line of ['java "$@"', 'java %*', 'java && x', 'java `x`', 'a;b', 'java > x']) {
    expect(() => tokenizeScriptLine(line, 'sh')).toThrow('Unsupported script expression');
  }
  expect(() => tokenizeScriptLine('java "x', 'sh')).toThrow('Unclosed script quotation');
  for (const argument of ['a"b', 'a\nb', '$HOME', 'a&b']) {
    expect(() => quoteScriptArg(argument, 'sh')).toThrow('Unsupported script argument');
  }
});

// Quoting and splitting must cancel out, or each start would alter the script a little more. For
// example, a\b is written as "a\\b" and read back as a\b.
test.each(['/opt/my java/bin', 'a\\b', "it's", '*', '', '-Xmx4G', '(x86)'])(
  '%j is unchanged after quoting for a script',
  (argument) => {
    expect(tokenizeScriptLine(quoteScriptArg(argument, 'sh'), 'sh')).toEqual([argument]);
  },
);

test('only the opposite of a required flag conflicts', () => {
  const conflicts = (text: string) => hasConflictingXXFlag(text, [MITIGATION]);
  // Both spellings switch the flag on, so each must give the key of the required option but a
  // different text.
  expect(['-XX:+UseBASE64Intrinsics', "'-XX:UseBASE64Intrinsics=true'"].map(conflicts)).toEqual([true, true]);
  expect([`java ${MITIGATION}`, '-XX:+UseG1GC'].map(conflicts)).toEqual([false, false]);
});

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'start-script-'));
  await mkdir(join(folder, 'libraries'));
  await writeFile(join(folder, 'libraries', 'unix_args.txt'), '-cp a.jar --launchTarget forge_server\n');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * The default Java path contains a space, so the saved line needs quotes.
 */
async function rewrite(name: string, text: string, options = {}, java = '/jdk 21/bin/java') {
  const script = join(folder, name);
  await writeFile(script, text, { mode: 0o755 });
  const all = { ramMB: 4096, requiredJvmArgs: [MITIGATION], ...options };
  const answer = await rewriteManagedStartScript(script, java, all);
  return { answer, changed: await readFile(script, 'utf8') };
}

test('a managed script gets the Java and the options of the start, and its original is kept', async () => {
  const first = `#!/bin/sh\n${MARK}\n\n  java -Xmx2G -Dmine=1 -jar server.jar --port 5 --nogui\n`;
  const { answer, changed } = await rewrite('run.sh', first);
  const options = `-Xms4096M -Xmx4096M -Dmine=1 ${MITIGATION}`;
  expect(answer?.join(' ')).toBe(`/jdk 21/bin/java ${options} -jar server.jar --port 5 nogui`);
  expect(changed).toBe(
    `#!/bin/sh\n${MARK}\n\n  "/jdk 21/bin/java" ${options} -jar server.jar --port 5 nogui\n`,
  );
  // The second run starts from the first one's result: the memory options are replaced, the
  // required option is not doubled, and nogui disappears.
  const again = await rewrite('run.sh', changed, { ramMB: 1024, nogui: false });
  expect(again.changed).toContain(`-Xms1024M -Xmx1024M -Dmine=1 ${MITIGATION} -jar server.jar --port 5\n`);
  // Still the text from before the first run, because an existing backup is not overwritten.
  expect(await readFile(join(folder, 'run.sh.bak'), 'utf8')).toBe(first);
});

test('a managed script with an argument file gets its options there', async () => {
  const text = managedStartScript(
    ['java', '-Xmx1G', '-Dmine=1', '@user_jvm_args.txt', '@libraries/unix_args.txt', 'nogui'],
    'sh',
  );
  const { changed } = await rewrite('run.sh', text);
  expect(changed.split('\n')[2]).toBe(
    '"/jdk 21/bin/java" -Dmine=1 @user_jvm_args.txt @libraries/unix_args.txt nogui',
  );
  const file = await readFile(join(folder, 'user_jvm_args.txt'), 'utf8');
  expect(file).toContain(`-Xms4096M\r\n-Xmx4096M\r\n${MITIGATION}\r\n`);
});

test('a Java whose path a script cannot contain starts the game without a change of the script', async () => {
  const text = managedStartScript(['java', '-jar', 'server.jar'], 'bat');
  const { answer, changed } = await rewrite('run.bat', text, {}, 'C:\\R&D 100%\\java.exe');
  // Quoting fails at & and %, so the old line stays in the script, but the returned command
  // already has the new Java.
  expect(answer?.[0]).toBe('C:\\R&D 100%\\java.exe');
  expect(answer?.slice(-3)).toEqual(['-jar', 'server.jar', 'nogui']);
  expect(changed).toBe(text);
});

test('a batch file keeps its line breaks and gets a Windows path', async () => {
  const { changed } = await rewrite('run.bat', managedStartScript(['java.exe', '-jar', 'server.jar'], 'bat'));
  expect(changed).toMatch(/^REM .*\r\n@echo off\r\n"\\jdk 21\\bin\\java" .*-jar server\.jar nogui\r\n$/);
});

test.each([
  ['not ours', 'java -jar server.jar\n'],
  ['two commands', `${MARK}\necho hello\njava -jar server.jar\n`],
  ['a shell expression', `${MARK}\njava -jar server.jar "$@"\n`],
  ['another program', `${MARK}\njavaw2 -jar server.jar\n`],
  ['nothing to run', `${MARK}\njava -jar\n`],
  ["Java's fast Base64 code switched on", `${MARK}\njava -XX:+UseBASE64Intrinsics -jar server.jar\n`],
  ['flags from a file', `${MARK}\njava @user_jvm_args.txt -XX:Flags=x -jar server.jar\n`],
  ['arguments from outside the folder', `${MARK}\njava @../args.txt -jar server.jar\n`],
  ['arguments from nowhere', `${MARK}\njava @missing.txt -jar server.jar\n`],
  ['arguments that name more of them', `${MARK}\njava @nested.txt -jar server.jar\n`],
  ['arguments behind a link', `${MARK}\njava @link.txt -jar server.jar\n`],
])('%s: the script stays unchanged', async (_name, text) => {
  // Needed by the last two rows: one file names another argument file, the other is a link whose
  // target lies outside the folder.
  await writeFile(join(folder, 'nested.txt'), '@more.txt');
  await symlink('/etc/hostname', join(folder, 'link.txt'));
  expect(await rewrite('run.sh', text)).toEqual({ answer: undefined, changed: text });
});
