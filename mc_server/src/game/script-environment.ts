import { existsSync } from 'node:fs';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { delimiter, dirname, isAbsolute, join } from 'node:path';
import { FailureError } from '#node/failure';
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

/** The scripts of this system, because a start script may call others. */
async function readScripts(serverDir: string): Promise<readonly string[]> {
  const form = process.platform === 'win32' ? /\.(?:bat|cmd|ps1)$/i : /\.sh$/i;
  const names = (await readdir(serverDir)).filter((name) => form.test(name));
  return Promise.all(names.map((name) => readFile(join(serverDir, name), 'utf8').catch(() => '')));
}

const ASKS_FOR_VERSION = /-(?:show|full)?version\b/;
const KEEPS_ANSWER = /\bfor\s+\/f\b|=|`|\$\(|>\s*(?!nul\b|\/dev\/null|&)\S/i;
const SEARCHES_ANSWER = /\b(?:find|findstr|grep|select-string)\b|-match\b/i;

/**
 * Whether a script takes the notice that Java prints about `_JAVA_OPTIONS` for its version. Most scripts only show the
 * answer, or search it for a word.
 */
const misreadsNotice = (script: string): boolean =>
  script
    .split('\n')
    .some((line) => ASKS_FOR_VERSION.test(line) && KEEPS_ANSWER.test(line) && !SEARCHES_ANSWER.test(line));

/**
 * The environment for a start script. Throws if the script would start the game without its protection from the Log4j
 * vulnerability.
 */
export async function scriptEnvironment(file: string, options: ScriptOptions): Promise<NodeJS.ProcessEnv> {
  const { serverDir, extraJvmArgs = [] } = options;
  const isWindows = process.platform === 'win32';
  const env = isWindows ? javaOnWindows(options) : await javaOnUnix(options);
  const scripts = await readScripts(serverDir);
  const log4jFix = extraJvmArgs.find((option) => option.startsWith('-Dlog4j'));
  // Also reaches scripts that call a Java by its full path. Only those can misread the notice on other systems.
  if (!scripts.some(misreadsNotice) || (log4jFix && !isWindows)) {
    return { ...env, _JAVA_OPTIONS: optionsText(options) };
  }
  if (log4jFix && !scripts.some((script) => script.includes(log4jFix))) {
    throw new FailureError('scriptUnprotected', { file, option: log4jFix });
  }
  const argsFile = join(serverDir, ARGS_FILE);
  if (isWindows && existsSync(argsFile)) await writeManagedJvmArgsBlock(argsFile, options).catch(() => {});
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
    -version | --version | -fullversion) unset _JAVA_OPTIONS ;;
    -jar) break ;;
  esac
done
exec "$VEZORIVARIVE_JAVA" "$@"
`;

/** Outside a terminal, bash hides the questions of its command `read`. */
const BASH_SETTINGS = `read() {
  local __argument __isQuestion=
  for __argument do
    if [ "$__isQuestion" ]; then
      printf '%s' "$__argument" >&2
      break
    fi
    case $__argument in -*p) __isQuestion=yes ;; esac
  done
  builtin read "$@"
}
`;

async function provideFile(path: string, text: string, mode: number): Promise<void> {
  if ((await readFile(path, 'utf8').catch(() => '')) !== text) await replaceFile(path, text, { mode });
}

async function javaOnUnix({ javaPath, dataDir, ...options }: ScriptOptions): Promise<NodeJS.ProcessEnv> {
  const folders = (process.env.PATH ?? '').split(delimiter);
  const java = isAbsolute(javaPath)
    ? javaPath
    : folders.map((folder) => join(folder, javaPath)).find((path) => existsSync(path));
  if (!java) return {};
  const home = join(dataDir, 'java-for-scripts');
  const program = join(home, 'bin', 'java');
  const bashSettings = join(home, 'settings.sh');
  await provideFile(program, JAVA_FOR_SCRIPTS, 0o755);
  await provideFile(bashSettings, BASH_SETTINGS, 0o644);
  return {
    BASH_ENV: bashSettings,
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
