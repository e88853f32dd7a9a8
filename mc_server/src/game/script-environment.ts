import { existsSync } from 'node:fs';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { delimiter, dirname, isAbsolute, join } from 'node:path';
import { javaProgram } from '#node/java-program';
import { replaceFile } from '#node/safe-file';
import { logError } from '../log';
import { buildJvmArgs, type JvmArgOptions, writeManagedJvmArgsBlock } from './jvm-options';
import { ARGS_FILE } from './start-script';

/*
 * A start script of the pack or of the user runs Java by itself. Its environment makes it use the chosen Java with the
 * chosen options. The variable `_JAVA_OPTIONS` overrides the options in a script.
 */

interface ScriptOptions extends JvmArgOptions {
  readonly serverDir: string;
  readonly javaPath: string;
  /** The service's own data folder. */
  readonly dataDir: string;
}

/** Java refuses to start when the variable contains one of the other options. */
const ALLOWED = /^-(?:D|X(?!diag|show)|javaagent:|agent(?:lib|path):|-[\w-]+=|-enable-preview$)/;

const quoted = (option: string) => (/[\s"']/.test(option) ? `"${option.replaceAll('"', `"'"'"`)}"` : option);

const optionsText = (options: JvmArgOptions) =>
  buildJvmArgs(options)
    .filter((option) => ALLOWED.test(option))
    .map(quoted)
    .join(' ');

const ASKS_FOR_VERSION = /-(?:show)?version\b/;

/** Java prints a notice about `_JAVA_OPTIONS`, in which some scripts would look for the version. */
async function asksForVersion(serverDir: string): Promise<boolean> {
  // A start script may call others.
  const scripts = (await readdir(serverDir)).filter((name) => /\.(?:sh|bat|cmd|ps1)$/i.test(name));
  const texts = await Promise.all(
    scripts.map((name) => readFile(join(serverDir, name), 'utf8').catch(() => '')),
  );
  return texts.some((text) => ASKS_FOR_VERSION.test(text));
}

export async function scriptEnvironment(options: ScriptOptions): Promise<NodeJS.ProcessEnv> {
  const env = process.platform === 'win32' ? javaOnWindows(options) : await javaOnUnix(options);
  // Also reaches scripts that call a Java by its full path.
  if (!(await asksForVersion(options.serverDir))) return { ...env, _JAVA_OPTIONS: optionsText(options) };
  const file = join(options.serverDir, ARGS_FILE);
  if (process.platform === 'win32' && existsSync(file)) {
    await writeManagedJvmArgsBlock(file, options).catch(() => {});
  }
  return env;
}

/** A batch file could not stand in for Java as on other systems, because the script that runs one ends with it. */
function javaOnWindows({ javaPath }: ScriptOptions): NodeJS.ProcessEnv {
  if (!isAbsolute(javaPath)) return {};
  const folder = dirname(javaProgram(javaPath));
  const path = Object.keys(process.env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';
  return {
    [path]: [folder, process.env[path]].filter(Boolean).join(delimiter),
    JAVA_HOME: dirname(folder),
  };
}

/** Scripts find this program in place of Java. It passes on the options unless a script asks for the version. */
const JAVA_FOR_SCRIPTS = `#!/bin/sh
export _JAVA_OPTIONS="$VEZORIVARIVE_JAVA_OPTIONS"
for argument do
  case $argument in
    -version | --version) unset _JAVA_OPTIONS ;;
    -jar) break ;;
  esac
done
exec "$VEZORIVARIVE_JAVA" "$@"
`;

async function javaOnUnix({ javaPath, dataDir, ...options }: ScriptOptions): Promise<NodeJS.ProcessEnv> {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const java = isAbsolute(javaPath)
    ? javaPath
    : folders.map((folder) => join(folder, javaPath)).find((path) => existsSync(path));
  if (!java) return {};
  const home = join(dataDir, 'java-for-scripts');
  const program = join(home, 'bin', 'java');
  if ((await readFile(program, 'utf8').catch(() => '')) !== JAVA_FOR_SCRIPTS) {
    await replaceFile(program, JAVA_FOR_SCRIPTS, { mode: 0o755 });
  }
  return {
    PATH: [dirname(program), dirname(java), ...folders].join(delimiter),
    JAVA_HOME: home,
    VEZORIVARIVE_JAVA: java,
    VEZORIVARIVE_JAVA_OPTIONS: optionsText(options),
  };
}

/** Shells cannot read scripts with the line ends of Windows. `variables.txt` holds the settings of many scripts. */
export async function convertLineEnds(serverDir: string): Promise<void> {
  for (const name of await readdir(serverDir)) {
    if (!/\.sh$|^variables\.txt$/i.test(name)) continue;
    const path = join(serverDir, name);
    try {
      if (!(await lstat(path)).isFile()) continue;
      const text = await readFile(path, 'latin1'); // keeps all bytes
      // A script with other line ends at its top may contain an archive.
      if (/^[^\n]*\r\n/.test(text))
        await replaceFile(path, Buffer.from(text.replaceAll('\r\n', '\n'), 'latin1'));
    } catch (error) {
      logError(`[mc_server] The line ends of ${name} cannot be converted:`, error);
    }
  }
}
