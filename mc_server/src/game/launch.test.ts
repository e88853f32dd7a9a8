/*
 * Plans launches in real temporary server folders and checks the command, its arguments and the
 * files that planning creates, changes or removes. No game is started; a small shell script that
 * prints an architecture and a version serves as Java. `plan` first puts files into the folder and
 * then calls `planLaunch`, so several calls in one test build on each other's files. Choosing a
 * script and adding encodings are also tested directly, without a folder.
 */
import { existsSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canMount, smallDisk } from '#node/testing/small-disk';
import { findStartScript } from '#shared/rules/launch-files';
import { planLaunch, withEncodings } from './launch';

/**
 * Lies one level below the temporary root. The root holds the Java script and is also the data
 * folder, so neither mixes with the server's files.
 */
let folder: string;
let java: string;

beforeEach(async () => {
  const root = await mkdtemp(join(tmpdir(), 'launch-'));
  folder = join(root, 'server');
  await mkdir(folder);
  java = join(root, 'java');
  await writeFile(java, '#!/bin/sh\necho os.arch = aarch64\necho java.version = 21.0.5\n', { mode: 0o755 });
});
afterEach(() => rm(dirname(folder), { recursive: true, force: true }));

/**
 * With the agreement given, a start that cannot be verified yields the status "unverified" instead
 * of an error. Tests of the refusal override it.
 */
const LAUNCH = { ramMB: 1024, extraJvmArgs: [], noNogui: false, allowUnprotectedJava: true };

/**
 * Writes the named files anew on each call, so a test that needs its own content writes it
 * afterwards and then calls `plan([])`.
 */
async function plan(files: readonly string[], options = {}) {
  for (const name of files) {
    await mkdir(dirname(join(folder, name)), { recursive: true });
    await writeFile(join(folder, name), name.endsWith('.sh') ? 'java -jar x.jar\n' : '');
  }
  return planLaunch({ ...LAUNCH, serverDir: folder, dataDir: dirname(folder), javaPath: java, ...options });
}

/**
 * Memory comes first, from the 1024 MB of `LAUNCH`, then the encodings in the order in which
 * `withEncodings` adds them.
 */
const OPTIONS = [
  '-Xms1024M',
  '-Xmx1024M',
  '-Dsun.stderr.encoding=UTF-8',
  '-Dsun.stdout.encoding=UTF-8',
  '-Dfile.encoding=UTF-8',
];

// Without libraries, the Quilt jar goes before `run.sh`. With libraries, `run.sh` goes before the
// Fabric jar but not before `server.jar`. A Bedrock program goes before everything and gets no
// arguments.
test.each<readonly [readonly string[], string, readonly string[]]>([
  [['server.jar'], 'java', [...OPTIONS, '-jar', 'server.jar', 'nogui']],
  [
    ['server.jar', 'fabric-server-launch.jar'],
    'java',
    [...OPTIONS, '-jar', 'fabric-server-launch.jar', 'nogui'],
  ],
  [['quilt-server-launch.jar', 'run.sh'], 'java', [...OPTIONS, '-jar', 'quilt-server-launch.jar', 'nogui']],
  [['run.sh', 'libraries/a.jar', 'server.jar'], 'java', [...OPTIONS, '-jar', 'server.jar', 'nogui']],
  [['run.sh', 'libraries/a.jar', 'fabric-server-launch.jar'], 'bash', ['run.sh']],
  [['startserver.sh', 'run.sh', 'run.bat'], 'bash', ['run.sh']],
  [['server.jar', 'user_jvm_args.txt'], 'java', ['@user_jvm_args.txt', '-jar', 'server.jar', 'nogui']],
  [['server.jar', 'bedrock_server'], 'bedrock_server', []],
])('%j is started by %s %j', async (files, command, args) => {
  const launch = await plan(files);
  expect([basename(launch.command), launch.args]).toEqual([command, args]);
});

test('a start writes its options to the argument file if there is one', async () => {
  await plan(['server.jar', 'user_jvm_args.txt']);
  const file = await readFile(join(folder, 'user_jvm_args.txt'), 'utf8');
  for (const option of OPTIONS) expect(file).toContain(`${option}\r\n`);
});

test('Java 8, which reads no argument file, gets its options directly', async () => {
  // Version 1.8.0_412 starts with "1.8.", so the existing argument file is neither named in the
  // arguments nor needed.
  await writeFile(java, '#!/bin/sh\necho os.arch = aarch64\necho \'java version "1.8.0_412"\'\n');
  const { args } = await plan(['server.jar', 'user_jvm_args.txt']);
  expect(args).toEqual([...OPTIONS, '-jar', 'server.jar', 'nogui']);
});

test('accepts the licence of a Java server, and makes a Bedrock program executable', async () => {
  await plan(['server.jar'], { noNogui: true });
  expect((await readFile(join(folder, 'eula.txt'), 'utf8')).split('\n').slice(1)).toEqual([
    '#Generated for Minecraft Server',
    'eula=true',
    '',
  ]);
  const program = join(folder, 'bedrock_server');
  await writeFile(program, '');
  // Sets the mode explicitly, because the mode of a new file depends on the umask. 0o644 lacks the
  // owner's execute bit, which makes planning set 0o755.
  await chmod(program, 0o644);
  await plan([]);
  expect((await stat(program)).mode & 0o777).toBe(0o755);
});

test.runIf(canMount)('accepts the licence later if the drive is full', async () => {
  using _disk = smallDisk(folder, '4k');
  const accepted = () => readFile(join(folder, 'eula.txt'), 'utf8').catch(() => 'missing');
  // Fills the 4 KiB disk. The failed write of the licence must not stop the launch, and as no
  // `eula.txt` is left behind, the next start tries again.
  await writeFile(join(folder, 'other'), 'x'.repeat(4096));
  await plan(['server.jar']);
  expect(await accepted()).toBe('missing');
  await rm(join(folder, 'other'));
  await plan(['server.jar']);
  expect(await accepted()).toContain('eula=true');
});

test.skipIf(process.platform === 'win32')('converts the line ends of scripts for the shell', async () => {
  // Has binary data after the script, as a self-extracting installer does, so even its `\r\n` must
  // stay.
  const archive = '#!/bin/sh\nexit\n\x00\r\n\xff';
  const files = {
    'run.sh': [
      '#!/bin/sh\r\nif true; then\r\n  java -jar \xfc.jar\r\nfi\r\n',
      '#!/bin/sh\nif true; then\n  java -jar \xfc.jar\nfi\n',
    ],
    'variables.txt': ['JAVA=java\r\n', 'JAVA=java\n'],
    'install.sh': [archive, archive],
    'notes.txt': ['a\r\n', 'a\r\n'],
  };
  // Latin-1 maps each byte to one character, so `\xfc` and `\xff`, which are not valid UTF-8 here,
  // can be compared exactly.
  for (const [name, [text = '']] of Object.entries(files))
    await writeFile(join(folder, name), text, 'latin1');
  await chmod(join(folder, 'run.sh'), 0o755);
  await plan([]);
  for (const [name, [, converted]] of Object.entries(files)) {
    expect(await readFile(join(folder, name), 'latin1')).toBe(converted);
  }
  expect((await stat(join(folder, 'run.sh'))).mode & 0o777).toBe(0o755);
});

test("an unverified start needs the user's agreement", async () => {
  const strict = { allowUnprotectedJava: false };
  await expect(plan([], strict)).rejects.toThrow(`No valid startup method found in ${folder}`);
  await expect(plan(['run.sh'], strict)).rejects.toMatchObject({ reason: 'custom-script' });
  expect(await plan([])).toMatchObject({ command: 'bash', javaSecurityStatus: 'unverified' });

  // This first line marks a script as the service's own. Its Java command is then run directly,
  // without bash, and can be verified.
  const mark = '# VezorIvarive managed startup script\n';
  await writeFile(join(folder, 'run.sh'), `${mark}java -jar x.jar\n`);
  const managed = await planLaunch({
    ...LAUNCH,
    serverDir: folder,
    dataDir: dirname(folder),
    javaPath: java,
  });
  expect([managed.command, managed.args.slice(-3)]).toEqual([java, ['-jar', 'x.jar', 'nogui']]);

  // A managed script without a Java command leaves nothing to run directly, so it would need bash
  // and therefore the user's agreement.
  await writeFile(join(folder, 'run.sh'), `${mark}echo\necho\n`);
  await expect(plan([], strict)).rejects.toMatchObject({ reason: 'verification-failed' });
  // A Java that cannot run fails the check. With agreement the same jar still starts, only without
  // options that the check might have required.
  await writeFile(java, 'no program');
  await expect(plan(['server.jar'], strict)).rejects.toMatchObject({ reason: 'verification-failed' });
  expect(await plan([])).toMatchObject({ args: [...OPTIONS, '-jar', 'server.jar', 'nogui'] });
});

test('each system prefers its own kind of script', () => {
  const has =
    (...names: string[]) =>
    (name: string) =>
      names.includes(name);
  expect(findStartScript(has('run.sh', 'startserver.bat'), 'win32')).toBe('startserver.bat');
  expect(findStartScript(has('run.sh', 'startserver.bat'), 'linux')).toBe('run.sh');
  // Linux falls back to a `.bat` file when no `.sh` file is there.
  expect(findStartScript(has('run.bat', 'start.bat'), 'linux')).toBe('start.bat');
  expect(findStartScript(has('other.sh'), 'linux')).toBeUndefined();
});

test("keeps the user's own encoding options", () => {
  expect(withEncodings(['-Dfile.encoding=ISO-8859-1'])).toEqual([
    '-Dsun.stderr.encoding=UTF-8',
    '-Dsun.stdout.encoding=UTF-8',
    '-Dfile.encoding=ISO-8859-1',
  ]);
});

const FIX = '-Dlog4j2.formatMsgNoLookups=true';
/**
 * Java reports a set `_JAVA_OPTIONS` on a line before its version. This loop leaves at the first
 * line, so it would take that report for the version.
 */
const FIRST_LINE = `for /f "delims=" %%v in ('java -version 2^>^&1') do set "found=%%v" & goto found`;
// The last column is true when the script gets the options, false when the start is refused, and
// undefined when it starts without `_JAVA_OPTIONS` because it passes the fix itself.
test.each([
  ['only shows the version', 'win32', 'java -version\r\njava -jar a.jar', true],
  [
    'searches the version',
    'win32',
    `for /f "tokens=3" %%v in ('java -version 2^>^&1 ^| findstr /i "version"') do set found=%%v`,
    true,
  ],
  ['checks whether there is a Java', 'win32', 'java -version >nul 2>&1 || exit /b', true],
  ['takes the first line', 'win32', FIRST_LINE, false],
  ['takes the first line, but has the fix', 'win32', `${FIRST_LINE}\r\njava ${FIX} -jar a.jar`, undefined],
  ['takes the first line', 'linux', 'found=$(java -version 2>&1 | head -n 1)', true],
] as const)(
  'a script that %s on %s gets the options or is refused',
  async (_, platform, text, getsOptions) => {
    vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
    const file = platform === 'win32' ? 'start.bat' : 'start.sh';
    await writeFile(join(folder, file), text);
    // A script for the other system lies beside it and must not affect the result.
    await writeFile(join(folder, platform === 'win32' ? 'other.sh' : 'other.bat'), 'v=$(java -version)');
    const launch = plan([], { extraJvmArgs: [FIX] });
    if (getsOptions === false) {
      const failure = { code: 'scriptUnprotected', values: { file, option: FIX } };
      await expect(launch).rejects.toMatchObject({ failure });
    } else {
      // The variable carries memory and the user's options, but not the encodings that a jar start
      // adds.
      const options = getsOptions && `-Xms1024M -Xmx1024M ${FIX}`;
      expect((await launch).script?.env._JAVA_OPTIONS).toBe(options);
    }
  },
);

// The script wants 21.1.77. The columns are the installed versions, the version noted in
// `loader-of-script`, and whether the loaders stay. A note of 21.1.77 keeps 21.1.5 in the third
// case, since the script itself chose it.
test.each([
  ['another loader', ['21.1.5'], '', false],
  ['its own loader', ['21.1.5', '21.1.77'], '', true],
  ['a loader that the script has installed in place of its own', ['21.1.5'], '21.1.77', true],
  ['an interrupted installation', [], '21.1.77', false],
] as const)('a script that installs its loader finds %s', async (_, versions, removedFor, staysInstalled) => {
  const library = 'libraries/org/lamp/lamp/1.0/lamp-1.0.jar';
  const loaders = versions.map((version) => `libraries/net/neoforged/neoforge/${version}/unix_args.txt`);
  await plan(['start.sh', library, ...loaders, 'libraries/of-the-user/lamp.jar']);
  await mkdir(join(folder, '.vezorivarive'), { recursive: true });
  await writeFile(join(folder, '.vezorivarive/loader-of-script'), removedFor);
  await writeFile(join(folder, 'run.sh'), 'java @libraries/net/neoforged/neoforge/21.1.5/unix_args.txt');
  const install =
    'NEOFORGE_VERSION=21.1.77\njava -jar installer.jar --installServer\njava @libraries/unix_args.txt';
  await writeFile(join(folder, 'start.sh'), install);
  await plan([]);
  const isThere = (path: string) => existsSync(join(folder, path));
  expect([library, ...loaders].map(isThere)).toEqual([library, ...loaders].map(() => staysInstalled));
  // `run.sh` names the loader 21.1.5, so it goes when that loader is removed. After an interrupted
  // installation no loader is there, and `run.sh` stays although the library goes.
  expect(isThere('run.sh')).toBe(staysInstalled || versions.length === 0);
  expect(isThere('libraries/of-the-user/lamp.jar')).toBe(true);
});
