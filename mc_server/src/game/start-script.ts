/*
 * Creates start scripts that hold a single Java command, and brings such a script up to date
 * before a start. The update accepts a script only with the mark and exactly one command, splits
 * that line into arguments, merges in the Java path and the options, and puts the result back in
 * place of the old line. Its checks throw before anything is written, and
 * rewriteManagedStartScript turns any error into undefined. When the command names
 * user_jvm_args.txt, the managed options go there instead of onto the line.
 */
import { lstat, readFile, realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { exists } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { isManagedStartScript, START_SCRIPT_MARK } from '#shared/rules/launch-files';
import { buildJvmArgs, type JvmArgOptions, jvmArgKey, writeManagedJvmArgsBlock } from './jvm-options';

type ScriptKind = 'sh' | 'bat';

interface ScriptOptions extends JvmArgOptions {
  /** False lets the game open its own window. */
  readonly nogui?: boolean;
}

/** A script with one command that runs Java. The service updates it at each start. */
export function managedStartScript(command: readonly string[], kind: ScriptKind): string {
  const line = command.map((argument) => quoteScriptArg(argument, kind)).join(' ');
  return kind === 'sh'
    ? `#!/usr/bin/env sh\n# ${START_SCRIPT_MARK}\n${line}\n`
    : `REM ${START_SCRIPT_MARK}\r\n@echo off\r\n${line}\r\n`;
}

/** Characters that a shell interprets. */
const EXPRESSION = /[&|<>$%`;^!]/;

/** Splits a plain command line into arguments. Throws when a shell would interpret any part of it. */
export function tokenizeScriptLine(line: string, kind: ScriptKind): string[] {
  // Covers quoted parts as well, because $ and backquotes keep their meaning inside double quotes
  // in sh, as % does in batch.
  if (EXPRESSION.test(line)) throw new Error('Unsupported script expression');
  const words: string[] = [];
  // Undefined between words, whereas an empty string is a word that has begun, so "" gives an
  // empty argument.
  let word: string | undefined;
  let quote = '';
  for (let at = 0; at < line.length; at++) {
    const character = line.charAt(at);
    const isQuote = character === '"' || (character === "'" && kind === 'sh');
    if (quote === '' && /\s/.test(character)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else if (character === quote) {
      quote = '';
    } else if (isQuote && quote === '') {
      quote = character;
      word ??= '';
    } else {
      // Inside double quotes, \\ and \" stand for their second character, and ++at moves on to it;
      // \n stays two characters.
      const isEscape = kind === 'sh' && quote === '"' && /^\\[\\"]/.test(line.slice(at, at + 2));
      word = (word ?? '') + (isEscape ? line.charAt(++at) : character);
    }
  }
  if (quote !== '') throw new Error('Unclosed script quotation');
  return word === undefined ? words : [...words, word];
}

export function quoteScriptArg(argument: string, kind: ScriptKind): string {
  if (/["\r\n]/.test(argument) || EXPRESSION.test(argument)) throw new Error('Unsupported script argument');
  if (argument === '') return '""';
  // Doubling is right only inside double quotes. The pattern below includes the backslash, so an
  // argument with one is always quoted: a\b becomes "a\\b".
  const escaped = kind === 'sh' ? argument.replaceAll('\\', '\\\\') : argument;
  return /[\s'\\*?[\]#(){}]/.test(argument) ? `"${escaped}"` : escaped;
}

/** Whether a text sets one of the required flags to the opposite value. */
export function hasConflictingXXFlag(text: string, required: readonly string[]): boolean {
  // -XX:+UseBASE64Intrinsics conflicts with a required -XX:-UseBASE64Intrinsics: same key, other
  // text. An identical option passes, and so does a flag that is not required.
  const requiredOptions = new Map(required.map((option) => [jvmArgKey(option), option]));
  return (text.match(/-XX:[^\s"']*/g) ?? []).some((option) => {
    const key = jvmArgKey(option);
    return key !== undefined && requiredOptions.has(key) && requiredOptions.get(key) !== option;
  });
}

const leadsOutOf = (folder: string, file: string) => {
  const path = relative(folder, file);
  return path.startsWith('..') || isAbsolute(path);
};

const namesFurtherOptions = (text: string) => /-XX:(?:Flags|VMOptionsFile)=/.test(text);

/** Throws unless a loader's argument file is inside the server folder and keeps the required options. */
async function verifyBootstrapArgFile(
  file: string,
  folder: string,
  required: readonly string[],
): Promise<void> {
  // The first test takes the path as written, the second follows links, so a link in the folder
  // cannot lead out of it. The folder is resolved too, because it may itself be reached through a
  // link. A missing file makes realpath throw.
  if (leadsOutOf(folder, file) || leadsOutOf(await realpath(folder), await realpath(file))) {
    throw new Error('Argument file is outside the server');
  }
  const text = await readFile(file, 'utf8');
  // The checks do not follow further files, so a file that names more of them is refused.
  if (text.includes('@') || namesFurtherOptions(text) || hasConflictingXXFlag(text, required)) {
    throw new Error('Unverifiable bootstrap argument file');
  }
}

/**
 * Updates a managed script with the start's Java and options, and returns its command. Returns undefined for scripts
 * that cannot be verified: the user's own, and those with more than one plain Java command.
 */
export async function rewriteManagedStartScript(
  script: string,
  javaPath: string,
  options: ScriptOptions,
): Promise<readonly string[] | undefined> {
  try {
    // Without await, a rejection would leave this block before catch could turn it into undefined.
    return await rewrite(script, javaPath, options);
  } catch {
    return undefined;
  }
}

function require(condition: boolean, otherwise: string): asserts condition {
  if (!condition) throw new Error(otherwise);
}

const isLink = async (path: string) => (await lstat(path).catch(() => undefined))?.isSymbolicLink() === true;

/**
 * Leaves out blank lines, comments with the shebang among them, and echo off. Any other line
 * counts, so echo hello beside the Java line makes two commands.
 */
const isCommand = (line: string) => line.trim() !== '' && !/^\s*(?:#|::|rem\b|@?echo off\s*$)/i.test(line);

async function rewrite(script: string, javaPath: string, options: ScriptOptions): Promise<readonly string[]> {
  const text = await readFile(script, 'utf8');
  require(isManagedStartScript(text) && !(await isLink(script)), 'The script is not ours');
  const lines = text.split(/\r?\n/);
  const commands = lines.filter(isCommand);
  const [command] = commands;
  require(command !== undefined && commands.length === 1, 'The script is more than one command');

  const kind: ScriptKind = /\.bat$/i.test(script) ? 'bat' : 'sh';
  const folder = dirname(script);
  const { args, usesFile } = await updateCommand(command, kind, javaPath, folder, options);
  const renewed = renewCommand(command, args, kind);
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n';
  const changed = lines.map((line) => (line === command ? renewed : line)).join(lineBreak);

  const backup = `${script}.bak`;
  // Written once, so it keeps the text from before the first update.
  if (!(await exists(backup))) await replaceFile(backup, text, { mode: 0o755 });
  // Comes before the script, whose new line may lack options that this block supplies. If writing
  // it fails, the old line stays.
  if (usesFile) await writeManagedJvmArgsBlock(join(folder, ARGS_FILE), options);
  if (changed !== text) await replaceFile(script, changed);
  return args;
}

/** Returns the old command when a script cannot contain the new one, because the game starts without the script. */
function renewCommand(command: string, args: readonly string[], kind: ScriptKind): string {
  try {
    const renewed = args.map((argument) => quoteScriptArg(argument, kind)).join(' ');
    return command.replace(/\S.*$/s, () => renewed);
  } catch {
    return command;
  }
}

export const ARGS_FILE = 'user_jvm_args.txt';

/** The arguments of the command with the given Java and options. Throws when they cannot be parsed or trusted. */
async function updateCommand(
  command: string,
  kind: ScriptKind,
  javaPath: string,
  folder: string,
  options: ScriptOptions,
): Promise<{ readonly args: readonly string[]; readonly usesFile: boolean }> {
  const { extraJvmArgs = [], requiredJvmArgs = [] } = options;
  const [program = '', ...args] = tokenizeScriptLine(command, kind);
  require(/(?:^|[/\\])java(?:\.exe)?$/i.test(program), 'The command is not Java');
  require(!hasConflictingXXFlag(command, requiredJvmArgs), 'The command undoes the protection');

  const jar = args.indexOf('-jar');
  const firstFile = args.findIndex((argument) => argument.startsWith('@'));
  // -jar needs a value after it: java -jar alone gives jar 0 and one argument, and 0 < 0 fails.
  // Without -jar, at least one argument file is required.
  require(jar >= 0 ? jar < args.length - 1 : firstFile >= 0, 'The command names nothing to run');

  const beforeJar = jar >= 0 ? args.slice(0, jar) : args;
  require(!beforeJar.some(namesFurtherOptions), 'The command takes options from elsewhere');
  const file = resolve(folder, ARGS_FILE);
  let usesFile = false;
  for (const argument of beforeJar.filter((argument) => argument.startsWith('@'))) {
    const named = resolve(folder, argument.slice(1));
    if (named === file) {
      require(!(await isLink(file)), 'The file of options is a link');
      usesFile = true;
    } else {
      await verifyBootstrapArgFile(named, folder, requiredJvmArgs);
    }
  }

  // The user's Java options end at the first argument file or at -jar, whichever comes first. For
  // -Xmx2G -Dmine=1 -jar server.jar --port 5, end is 2 and headEnd is 4: -jar server.jar is kept
  // as it stands, and --port 5 goes to the program.
  const end = firstFile >= 0 && (jar < 0 || firstFile < jar) ? firstFile : jar;
  const own = args.slice(0, end).filter((option) => !extraJvmArgs.includes(option));
  const managed = buildJvmArgs(options).flatMap((option) => jvmArgKey(option) ?? []);
  // With the file, options whose key is managed leave the line: -Xmx1G goes because the file sets
  // the memory, and -Dmine=1 stays.
  const renewed = usesFile
    ? own.filter((option) => !managed.includes(jvmArgKey(option) ?? ''))
    : buildJvmArgs({ ...options, extraJvmArgs: [...own, ...extraJvmArgs] });

  const headEnd = jar >= 0 ? jar + 2 : firstFile + 1;
  // Removes nogui, -nogui and --nogui, so that the one added below is not a second one, and none
  // remains when the option is false.
  const programArgs = args.slice(headEnd).filter((argument) => !/^(?:--?)?nogui$/i.test(argument));
  if (options.nogui !== false) programArgs.push('nogui');
  const java = kind === 'bat' ? javaPath.replaceAll('/', '\\') : javaPath;
  return { args: [java, ...renewed, ...args.slice(end, headEnd), ...programArgs], usesFile };
}
