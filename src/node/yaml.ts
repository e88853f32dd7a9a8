// Import this file on demand, to save memory in idle services. A bundled `import('yaml')` has no named exports.
import * as yaml from 'yaml';

/*
 * Limits far above those of real files. The library needs seconds for a longer text, and ends the process when a text
 * has a thousand levels.
 */
const MAX_LENGTH = 128 * 1024;
const MAX_DEPTH = 100;

function check(text: string): void {
  if (text.length > MAX_LENGTH) throw new Error('The YAML text is too long');
  const parser = new yaml.Parser();
  for (const token of new yaml.Lexer().lex(text)) {
    for (const _complete of parser.next(token));
    if (parser.stack.length > MAX_DEPTH) throw new Error('The YAML text has too many levels');
  }
}

type Options = yaml.ParseOptions & yaml.DocumentOptions & yaml.SchemaOptions;

/** Errors do not quote the text, which may contain secrets; quoting a long line for each error would take hours. */
const withPlainErrors = (options: Options): Options => ({ ...options, prettyErrors: false });

export function parse(text: string, options: Options = {}) {
  check(text);
  return yaml.parse(text, withPlainErrors(options));
}

export function parseDocument(text: string, options: Options = {}) {
  check(text);
  return yaml.parseDocument(text, withPlainErrors(options));
}
