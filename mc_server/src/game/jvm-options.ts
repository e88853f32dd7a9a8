import { lstat } from 'node:fs/promises';
import { codeOf } from '#node/errors';
import { readGameText, replaceGameText } from '#node/game-text';

export interface JvmArgOptions {
  /** In MiB. */
  readonly ramMB?: number;
  /** The user's own. */
  readonly extraJvmArgs?: readonly string[];
  /** They turn off faulty code of some Java runtimes, so no other option may override them. */
  readonly requiredJvmArgs?: readonly string[];
}

const KEYS = [/^(-XX:)[+-](\w+)$/, /^(-XX:)(\w+)=(?:true|false)$/, /^(-D)([^=]+)=/, /^(-X)(ms|mx|ss)\S+$/];

/** Options with the same key set the same thing. Undefined for options that may be repeated. */
export function jvmArgKey(option: string): string | undefined {
  for (const pattern of KEYS) {
    const match = pattern.exec(option);
    if (match) return `${match[1]}${match[2]}`;
  }
  return undefined;
}

/**
 * All options of a start, without duplicates: memory, then the user's options, then the required ones. The last one
 * of a key counts.
 */
export function buildJvmArgs({ ramMB, extraJvmArgs = [], requiredJvmArgs = [] }: JvmArgOptions): string[] {
  const memory = typeof ramMB === 'number' ? [`-Xms${ramMB}M`, `-Xmx${ramMB}M`] : [];
  const extra = extraJvmArgs
    .map((option) => option.trim())
    .filter((option) => option !== '' && !(memory.length > 0 && /^-Xm[sx]/.test(option)));
  const all = [...memory, ...extra, ...requiredJvmArgs];
  const last = new Map(all.map((option, at) => [jvmArgKey(option), at]));
  return all.filter((option, at) => {
    const key = jvmArgKey(option);
    return key === undefined || last.get(key) === at;
  });
}

const BLOCK_BEGIN = '# --- VezorIvarive managed JVM args (do not edit) ---';
const BLOCK_END = '# --- end VezorIvarive managed JVM args ---';

const ESCAPES: Readonly<Record<string, string>> = {
  '\\': '\\\\',
  '"': '\\"',
  '\n': '\\n',
  '\r': '\\r',
  '\t': '\\t',
};

/** Quotes an option for a file of arguments. */
export function quoteArgFileArg(option: string): string {
  if (!/[\s\\"'#]/.test(option)) return option;
  return `"${option.replace(/[\\"\n\r\t]/g, (character) => ESCAPES[character] ?? character)}"`;
}

const MEMORY = /(["']?)-Xm[sx]\s*\d+\s*[mMgG]\b\1\s*/g;

/** Removes memory options, which the service sets, from a user's line. Returns no line when nothing else remains. */
function withoutMemory(line: string): readonly string[] {
  const rest = line.replace(MEMORY, '');
  if (rest === line) return [line];
  if (/^[\s#]*$/.test(rest)) return [];
  return [line.trimStart().startsWith('#') ? line : rest];
}

function withBlock(text: string, options: JvmArgOptions): string {
  const kept: string[] = [];
  let inBlock = false;
  for (const line of text.split(/\r?\n/)) {
    if (line.trim() === BLOCK_BEGIN) inBlock = true;
    else if (line.trim() === BLOCK_END) inBlock = false;
    else if (!inBlock) kept.push(...withoutMemory(line));
  }
  while (kept.at(-1)?.trim() === '') kept.pop();
  if (kept.length > 0) kept.push('');
  return [...kept, BLOCK_BEGIN, ...buildJvmArgs(options).map(quoteArgFileArg), BLOCK_END, ''].join('\r\n');
}

/** Updates the service's part of `user_jvm_args.txt`. The rest of the file is the user's. */
export async function writeManagedJvmArgsBlock(file: string, options: JvmArgOptions): Promise<void> {
  const stats = await lstat(file).catch((error) => {
    if (codeOf(error) !== 'ENOENT') throw error;
  });
  if (stats?.isSymbolicLink()) throw new Error('Refusing to rewrite a linked JVM argument file');
  const text = stats ? await readGameText(file) : '';
  const changed = withBlock(text, options);
  if (changed !== text) await replaceGameText(file, changed);
}
