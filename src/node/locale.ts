/**
 * The environment for programs that have to open files with names in any script. Java and browsers pass over such
 * files when the session speaks only ASCII, as it does where no language is set.
 */
export function unicodeEnvironment(environment: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  const speaksUnicode = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return speaksUnicode || process.platform !== 'linux' ? environment : { ...environment, LC_ALL: 'C.UTF-8' };
}
