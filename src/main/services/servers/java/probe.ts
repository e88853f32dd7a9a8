import { delimiter, isAbsolute, join } from 'node:path';
import type { InstalledJava } from '#node/java/managed-folder';
import { runProgram } from '#node/processes';
import { roughJavaMajorOf } from '#shared/rules/java-versions';
import { type FoundJava, isFile } from './java-list';

/** Java takes its time where a virus scanner looks at it first; one that hangs is passed over. */
const PROBE_MS = 10_000;

/** The name of the executable on this system. */
export const JAVA_NAME = process.platform === 'win32' ? 'java.exe' : 'java';

async function ask(path: string, args: readonly string[], timeoutMs = PROBE_MS): Promise<string> {
  const { code, stdout, stderr } = await runProgram(path, args, { timeoutMs });
  if (code !== 0) throw new Error(`${path} ended with ${code}`);
  return stdout + stderr;
}

/** Reads what a runtime says of itself. Previews, such as "21-ea", are no versions to offer. */
function parseJavaVersionOutput(output: string): Pick<FoundJava, 'version' | 'majorVersion'> | undefined {
  const version = /version "([\d._]+)"/.exec(output)?.[1];
  return version ? { version, majorVersion: roughJavaMajorOf(version) } : undefined;
}

/** Finds out which Java an executable is; nothing when it tells no version. Fails when it does not run. */
export async function probeJava(path: string): Promise<FoundJava | undefined> {
  const output = await ask(path, ['-XshowSettings:properties', '-version']);
  const version = parseJavaVersionOutput(output);
  const is32Bit = /sun\.arch\.data\.model\s*=\s*32\b/.test(output);
  return version && { path, ...version, ...(is32Bit && { is32Bit }) };
}

/** Every Mac has a program of this name, which only starts the Java that was installed, if there is one. */
async function isEmpty(path: string): Promise<boolean> {
  if (process.platform !== 'darwin' || path !== '/usr/bin/java') return false;
  const search = runProgram('/usr/libexec/java_home', [], { timeoutMs: PROBE_MS });
  return search.then(
    ({ code }) => code !== 0,
    () => false,
  );
}

/** The Java that a command without a path means in the user's environment. */
export async function findOnPath(command = JAVA_NAME): Promise<string | undefined> {
  const name = JAVA_NAME.endsWith('.exe') && !/\.exe$/i.test(command) ? `${command}.exe` : command;
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    const path = join(folder, name);
    if (isAbsolute(folder) && (await isFile(path)) && !(await isEmpty(path))) return path;
  }
  return undefined;
}

/** The Java in the user's environment, for reports; its version as far as it tells one. */
export async function getDefaultJava(): Promise<InstalledJava | undefined> {
  const path = await findOnPath();
  if (!path) return undefined;
  const output = await ask(path, ['-version'], 2000).catch(() => '');
  const version = /version "(?:([\d._]+)|([^"\s]+)")/.exec(output);
  return { path, version: version?.[1] ?? version?.[2] ?? (output ? 'Detected' : 'Unknown') };
}
