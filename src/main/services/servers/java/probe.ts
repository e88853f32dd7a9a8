import { delimiter, isAbsolute, join } from 'node:path';
import { TimeoutError } from '#node/cancellation';
import { FailureError } from '#node/failure';
import type { InstalledJava } from '#node/java/managed-folder';
import { runProgram } from '#node/processes';
import { roughJavaMajorOf } from '#shared/rules/java-versions';
import { type FoundJava, isFile } from './java-list';

/** Long enough for a virus scan of the executable. */
const PROBE_MS = 10_000;

/** The name of the executable on this system. */
export const JAVA_NAME = process.platform === 'win32' ? 'java.exe' : 'java';

async function ask(path: string, args: readonly string[], timeoutMs = PROBE_MS): Promise<string> {
  const { code, stdout, stderr } = await runProgram(path, args, { timeoutMs });
  if (code !== 0) throw new Error(`${path} ended with ${code}`);
  return stdout + stderr;
}

/** Parses the version of a runtime. Ignores previews such as "21-ea". */
function parseJavaVersionOutput(output: string): Pick<FoundJava, 'version' | 'majorVersion'> | undefined {
  const version = /version "([\d._]+)"/.exec(output)?.[1];
  return version ? { version, majorVersion: roughJavaMajorOf(version) } : undefined;
}

/** Runs a Java executable to read its version; undefined if it prints none. Throws if it does not run. */
export async function probeJava(path: string): Promise<FoundJava | undefined> {
  const output = await ask(path, ['-XshowSettings:properties', '-version']);
  const version = parseJavaVersionOutput(output);
  const is32Bit = /sun\.arch\.data\.model\s*=\s*32\b/.test(output);
  return version && { path, ...version, ...(is32Bit && { is32Bit }) };
}

/** Throws if a Java does not run. A computer that is too busy to answer in time proves nothing. */
export async function checkJavaRuns(path: string): Promise<void> {
  await probeJava(path).catch((cause) => {
    if (!(cause instanceof TimeoutError)) throw new FailureError('javaCannotRun', { path }, { cause });
  });
}

/** On macOS, `/usr/bin/java` always exists, but works only if a Java is installed. */
async function isMacPlaceholder(path: string): Promise<boolean> {
  if (process.platform !== 'darwin' || path !== '/usr/bin/java') return false;
  const search = runProgram('/usr/libexec/java_home', [], { timeoutMs: PROBE_MS });
  return search.then(
    ({ code }) => code !== 0,
    () => false,
  );
}

/** Finds a command in the user's PATH. */
export async function findOnPath(command = JAVA_NAME): Promise<string | undefined> {
  const name = JAVA_NAME.endsWith('.exe') && !/\.exe$/i.test(command) ? `${command}.exe` : command;
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    const path = join(folder, name);
    if (isAbsolute(folder) && (await isFile(path)) && !(await isMacPlaceholder(path))) return path;
  }
  return undefined;
}

/** The Java in the user's PATH, for reports. */
export async function getDefaultJava(): Promise<InstalledJava | undefined> {
  const path = await findOnPath();
  if (!path) return undefined;
  const output = await ask(path, ['-version'], 2000).catch(() => '');
  const version = /version "(?:([\d._]+)|([^"\s]+)")/.exec(output);
  return { path, version: version?.[1] ?? version?.[2] ?? (output ? 'Detected' : 'Unknown') };
}
