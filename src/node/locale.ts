import { spawnSync } from 'node:child_process';

const answers = new Map<string, boolean>();

/**
 * Programs fall back to ASCII when any part of the session's locale is not installed. `locale` then prints an error.
 */
function isInstalled(environment: NodeJS.ProcessEnv): boolean {
  const parts = Object.entries(environment).filter(([name]) => /^(?:LANG$|LC_)/.test(name));
  const key = String(parts);
  const cachedAnswer = answers.get(key);
  if (cachedAnswer !== undefined) return cachedAnswer;
  const { stderr } = spawnSync('locale', ['charmap'], { env: environment, encoding: 'utf8', timeout: 2000 });
  const answer = !stderr?.includes('LC_ALL');
  answers.set(key, answer);
  return answer;
}

/**
 * The environment for programs that read or print names in any script. Such names are skipped or garbled when the
 * session uses only ASCII, as it does without a configured language; on macOS this applies to all programs that are
 * not started from a terminal.
 */
export function unicodeEnvironment(environment: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  if (process.platform === 'win32') return environment;
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  const namesUnicode = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  if (process.platform === 'darwin') {
    return namesUnicode ? environment : { ...environment, LC_ALL: '', LC_CTYPE: 'UTF-8' };
  }
  return namesUnicode && isInstalled(environment) ? environment : { ...environment, LC_ALL: 'C.UTF-8' };
}
