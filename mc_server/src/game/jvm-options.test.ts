import { mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildJvmArgs, type JvmArgOptions, quoteArgFileArg, writeManagedJvmArgsBlock } from './jvm-options';

const MITIGATION = '-XX:-UseBASE64Intrinsics';

test.each<readonly [JvmArgOptions, readonly string[]]>([
  [
    { ramMB: 4096, extraJvmArgs: ['-Xmx2G', '-XX:+UseBASE64Intrinsics'], requiredJvmArgs: [MITIGATION] },
    ['-Xms4096M', '-Xmx4096M', MITIGATION],
  ],
  [{ ramMB: 2048, extraJvmArgs: ['-Xms512M'] }, ['-Xms2048M', '-Xmx2048M']],
  [{ extraJvmArgs: ['-Xmx3G', ' -Xmx4G ', ''] }, ['-Xmx4G']],
  [{ extraJvmArgs: ['-Dfoo=1', '-Xss1M', '-Dfoo=2', '-Dbar=1'] }, ['-Xss1M', '-Dfoo=2', '-Dbar=1']],
  [{ extraJvmArgs: ['-XX:+UseG1GC', '-XX:UseG1GC=true'] }, ['-XX:UseG1GC=true']],
  [{ extraJvmArgs: ['-XX:Foo=1', '-XX:Foo=2', '-Dfoo'] }, ['-XX:Foo=1', '-XX:Foo=2', '-Dfoo']],
])('%j', (options, expected) => {
  expect(buildJvmArgs(options)).toEqual(expected);
});

test.each([
  ['-Xmx4G', '-Xmx4G'],
  ['-Dname=a b', '"-Dname=a b"'],
  ['-Dpath=C:\\x "y"', '"-Dpath=C:\\\\x \\"y\\""'],
  ['-Da=#1\n\t', '"-Da=#1\\n\\t"'],
])('%j is written to an argument file as %j', (option, written) => {
  expect(quoteArgFileArg(option)).toBe(written);
});

let folder: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'jvm-options-'));
  file = join(folder, 'user_jvm_args.txt');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test("the service's block replaces memory options and leaves the rest to the user", async () => {
  await writeFile(
    file,
    `# Memory and more, such as -Xmx4G
# -Xmx2G
-Xmx8G -XX:+UseZGC
"-Xms 1024 M"
-Dold=-Xmx4Gb

`,
  );
  await writeManagedJvmArgsBlock(file, { ramMB: 1024 });
  await writeManagedJvmArgsBlock(file, { ramMB: 2048, extraJvmArgs: ['-Da=b c'] });
  const text = await readFile(file, 'utf8');
  expect(text.split('\r\n')).toEqual([
    '# Memory and more, such as -Xmx4G',
    '-XX:+UseZGC',
    '-Dold=-Xmx4Gb',
    '',
    '# --- VezorIvarive managed JVM args (do not edit) ---',
    '-Xms2048M',
    '-Xmx2048M',
    '"-Da=b c"',
    '# --- end VezorIvarive managed JVM args ---',
    '',
  ]);
  const { ino } = await stat(file);
  await writeManagedJvmArgsBlock(file, { ramMB: 2048, extraJvmArgs: ['-Da=b c'] });
  expect((await stat(file)).ino).toBe(ino);
});

test('does not write through a link', async () => {
  const target = join(folder, 'target');
  await writeFile(target, 'private');
  await symlink(target, file);
  const rewrite = writeManagedJvmArgsBlock(file, { ramMB: 1024 });
  await expect(rewrite).rejects.toThrow('Refusing to rewrite a linked JVM argument file');
  expect(await readFile(target, 'utf8')).toBe('private');
});
