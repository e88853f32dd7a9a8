import { runProgram } from '#node/processes';
import type { JavaSecurityStatus, ManagedJavaUpdateResult } from '#shared/types/control/game';

/** A start that needs the user's agreement, because the protection cannot be verified or the user's own script runs. */
export class JavaSecurityAdvisoryError extends Error {
  override readonly name = 'JavaSecurityAdvisoryError';
  managedJavaUpdate?: ManagedJavaUpdateResult;

  constructor(readonly reason: 'verification-failed' | 'custom-script') {
    super('JAVA_SECURITY_ADVISORY_REQUIRED');
  }
}

interface JavaSecurityProbeResult {
  readonly status: JavaSecurityStatus;
  /** Options that the start has to add. */
  readonly jvmArgs: readonly string[];
}

const MITIGATION = '-XX:-UseBASE64Intrinsics';
/** Options of the user that influence the check. */
const CARRIED = /^-XX:(?:[+-]UseBASE64Intrinsics|UseAVX=\d+)$/;
const PROBE = ['-Xms16m', '-Xmx64m', '-XshowSettings:properties', '-XX:+PrintFlagsFinal', '-version'];

/** Runs Java and returns all of its output. */
async function runJavaProbe(javaPath: string, args: readonly string[]): Promise<string> {
  const { code, stdout, stderr } = await runProgram(javaPath, args, {
    timeoutMs: 10_000,
    maxOutput: 1024 * 1024,
  });
  if (code !== 0) throw new Error(`${javaPath} ended with ${code}`);
  return `${stdout}\n${stderr}`;
}

/**
 * The fast Base64 code of Java runtimes is faulty on some x86-64 processors. Checks whether this runtime uses it, and
 * whether the option that disables it works. Throws an advisory when the check fails.
 */
export async function checkJavaIntrinsicProtection(
  javaPath: string,
  options: readonly string[],
  runner = runJavaProbe,
): Promise<JavaSecurityProbeResult> {
  try {
    return await probe((...added) =>
      runner(javaPath, [...options.filter((option) => CARRIED.test(option)), ...added, ...PROBE]),
    );
  } catch {
    throw new JavaSecurityAdvisoryError('verification-failed');
  }
}

async function probe(run: (...added: string[]) => Promise<string>): Promise<JavaSecurityProbeResult> {
  const output = await run();
  const property = (name: string) => new RegExp(`${name}\\s*=\\s*(\\S+)`).exec(output)?.[1];
  const [architecture, version] = [property('os\\.arch'), property('java\\.version')];
  if (!architecture || !version) throw new Error('The runtime does not print its version and architecture');
  if (/^(aarch64|arm64)$/.test(architecture)) return { status: 'not-affected', jvmArgs: [] };
  if (!/^(amd64|x86_64|x86|i386)$/.test(architecture)) throw new Error('Unknown processor architecture');

  const intrinsics = usesIntrinsics(output);
  if (intrinsics === 'false') return { status: 'already-protected', jvmArgs: [MITIGATION] };
  if (!intrinsics && /^(1\.8|11)\./.test(version)) return { status: 'not-affected', jvmArgs: [] };
  const avx = /\bUseAVX\s*:?=\s*(\d+)/.exec(output)?.[1];
  if (!intrinsics || !avx) throw new Error('The runtime does not print its flags');
  if (usesIntrinsics(await run(MITIGATION)) !== 'false') throw new Error('The runtime ignores the option');
  // Level 3 is AVX-512, which the faulty code needs.
  return { status: Number(avx) < 3 ? 'not-affected' : 'mitigated', jvmArgs: [MITIGATION] };
}

const usesIntrinsics = (output: string) => /\bUseBASE64Intrinsics\s*:?=\s*(true|false)/.exec(output)?.[1];
