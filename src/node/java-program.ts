import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';

const shortPaths = new Map<string, string>();

/** Asks the command interpreter for the short form of a path, which contains only ASCII letters. */
function shortPathOf(path: string): string {
  const interpreter = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'cmd.exe');
  const { stdout } = spawnSync(interpreter, ['/d', '/s', '/c', `"for %I in ("${path}") do @echo %~sI"`], {
    windowsVerbatimArguments: true,
    windowsHide: true,
    encoding: 'latin1',
    timeout: 5000,
  });
  const short = stdout?.trim() ?? '';
  return short && existsSync(short) ? short : path;
}

/**
 * The path that starts Java. In a folder such as "Őri", Java does not find its own files when the language of Windows
 * lacks one of the letters.
 */
export function javaProgram(path: string): string {
  const isPlain = /^[\x20-\x7e]*$/.test(path);
  // The command interpreter would expand percent signs.
  if (process.platform !== 'win32' || isPlain || !/\\javaw?(?:\.exe)?$/i.test(path) || path.includes('%')) {
    return path;
  }
  const short = shortPaths.get(path) ?? shortPathOf(path);
  shortPaths.set(path, short);
  return short;
}
