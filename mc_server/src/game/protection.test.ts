/*
 * Checks how the protection against the faulty Base64 code follows from what Java prints. A table
 * of cases runs against made-up output, then one test asks the real runtime, and the last one uses
 * programs that fail. Whatever goes wrong in the check has to end in the same advisory error.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { checkJavaIntrinsicProtection } from './protection';

const MITIGATION = '-XX:-UseBASE64Intrinsics';

interface Runtime {
  readonly arch?: string;
  readonly version?: string;
  readonly avx?: number;
  /** Undefined for a runtime without this flag. */
  readonly intrinsics?: boolean;
  /**
   * Keeps the flag on in the second run too, where the option is passed.
   */
  readonly ignoresOption?: boolean;
}

/** Prints the output that `java` writes on players' computers. */
const say =
  ({ arch = 'amd64', version = '21.0.5', avx, intrinsics, ignoresOption }: Runtime) =>
  async (_java: string, args: readonly string[]) => {
    // The check runs Java a second time with the option added, and only then does a flag that was
    // on print `false`.
    const on = intrinsics && (ignoresOption || !args.includes(MITIGATION));
    return `
${avx === undefined ? '' : `     intx UseAVX                 = ${avx}      {ARCH product} {default}`}
${intrinsics === undefined ? '' : `     bool UseBASE64Intrinsics   := ${on}   {product} {command line}`}

Property settings:
    java.runtime.version = ${version}+11-LTS
    java.version = ${version}
    java.version.date = 2024-10-15
    os.arch = ${arch}
`;
  };

// An expected value of undefined means that the check rejects. With `avx: 3` and the flag on, the
// first run prints `true` and the second `false`; since 3 is not below 3, the status is
// `mitigated`. With `avx: 2` both runs happen as well, and the option is still returned.
test.each<readonly [string, Runtime, unknown]>([
  [
    'a processor with the fault',
    { avx: 3, intrinsics: true },
    { status: 'mitigated', jvmArgs: [MITIGATION] },
  ],
  ['an older processor', { avx: 2, intrinsics: true }, { status: 'not-affected', jvmArgs: [MITIGATION] }],
  ['already off', { avx: 3, intrinsics: false }, { status: 'already-protected', jvmArgs: [MITIGATION] }],
  ['an Arm processor', { arch: 'aarch64' }, { status: 'not-affected', jvmArgs: [] }],
  ['Java 8', { version: '1.8.0_432', avx: 3 }, { status: 'not-affected', jvmArgs: [] }],
  ['Java 17 without the flag', { version: '17.0.1', avx: 3 }, undefined],
  ['an unknown processor', { arch: 'riscv64', avx: 3, intrinsics: true }, undefined],
  ['an option without effect', { avx: 3, intrinsics: true, ignoresOption: true }, undefined],
])('%s', async (_name, runtime, expected) => {
  const check = checkJavaIntrinsicProtection('java', ['-Xmx4G'], say(runtime));
  if (expected) expect(await check).toEqual(expected);
  else await expect(check).rejects.toMatchObject({ reason: 'verification-failed' });
});

test('probes the real runtime only with the relevant options', async () => {
  // The heap size is dropped, while the option is carried into the first run, so a runtime on x64
  // prints `false` at once. On Arm the check ends at the architecture.
  const protection = await checkJavaIntrinsicProtection('java', ['-Xmx1000000G', MITIGATION]);
  expect(protection).toEqual(
    process.arch === 'x64'
      ? { status: 'already-protected', jvmArgs: [MITIGATION] }
      : { status: 'not-affected', jvmArgs: [] },
  );
});

test('a program that is not Java cannot be verified', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'no-java-'));
  const program = join(folder, 'java');
  // This output alone would pass as an unaffected Arm runtime; the exit code 1 is what makes the
  // check fail.
  writeFileSync(program, '#!/bin/sh\necho "os.arch = aarch64 java.version = 21"\nexit 1\n', { mode: 0o755 });
  for (const java of [program, join(folder, 'missing')]) {
    await expect(checkJavaIntrinsicProtection(java, [])).rejects.toThrow('JAVA_SECURITY_ADVISORY_REQUIRED');
  }
  rmSync(folder, { recursive: true });
});
