import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { parseJavaVersion } from '#shared/rules/java-versions';
import { runProgram } from '../processes';

export type JavaArchitecture = 'x64' | 'aarch64';

export interface JavaRuntime {
  /** Including the build, such as "21.0.5+11-LTS". */
  readonly version: string;
  readonly architecture: JavaArchitecture;
}

/** The paths of the executable in an unpacked JDK, by system. */
export const JAVA_BINARIES = ['bin/java.exe', 'bin/java', 'Contents/Home/bin/java'] as const;

const OWN_BINARIES: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  win32: ['bin/java.exe'],
  darwin: ['Contents/Home/bin/java', 'bin/java'],
};

/** The executable in an unpacked JDK for this system. */
export function javaBinaryIn(folder: string): string | undefined {
  const candidates = OWN_BINARIES[process.platform] ?? ['bin/java'];
  return candidates.map((binary) => join(folder, binary)).find((path) => existsSync(path));
}

const ARCHITECTURES: Readonly<Record<string, JavaArchitecture>> = {
  amd64: 'x64',
  x86_64: 'x64',
  aarch64: 'aarch64',
  arm64: 'aarch64',
};

/** Removes options that the user's environment adds to every Java process. */
const FOREIGN_OPTIONS = {
  JAVA_TOOL_OPTIONS: undefined,
  JDK_JAVA_OPTIONS: undefined,
  _JAVA_OPTIONS: undefined,
};

async function ask(javaPath: string, ...args: string[]): Promise<string> {
  const env = { ...process.env, ...FOREIGN_OPTIONS };
  const limits = { timeoutMs: 15_000, maxOutput: 1024 * 1024 };
  const { stdout, stderr } = await runProgram(javaPath, args, { env, ...limits });
  return `${stdout}\n${stderr}`;
}

/** Reads the properties of a Java executable. Throws when it does not run. */
export async function inspectJavaRuntime(javaPath: string): Promise<JavaRuntime> {
  const output = await ask(javaPath, '-Xms16m', '-Xmx64m', '-XshowSettings:properties', '-version');
  const version = /java\.runtime\.version = (\S+)/.exec(output)?.[1];
  const system = /os\.arch = (\S+)/.exec(output)?.[1];
  if (!version || !system) throw new Error('Could not identify installed Java');
  parseJavaVersion(version);
  const architecture = ARCHITECTURES[system];
  if (!architecture) throw new Error('Unsupported managed Java architecture');
  return { version, architecture };
}

/** The first version in the output of `java -version`, such as "21.0.5" or "1.8.0_412". */
export async function readJavaVersion(javaPath: string): Promise<string | undefined> {
  return /version "([\d._]+)/.exec(await ask(javaPath, '-version'))?.[1];
}
