/** A part of a line in `server.properties`, with its kind. */
interface Token {
  readonly text: string;
  readonly kind: keyof typeof TOKEN_COLOURS;
}

/** For the editor's dark background, which is the same in every theme. */
export const TOKEN_COLOURS = {
  comment: '#6A9955',
  key: '#9CDCFE',
  equals: '#808080',
  true: '#4EC9B0',
  false: '#F44747',
  number: '#B5CEA8',
  text: '#CE9178',
  sign: '#D4D4D4',
} as const;

function valueTokens(value: string): readonly Token[] {
  if (value === '') return [];
  if (value === 'true' || value === 'false') return [{ text: value, kind: value }];
  if (/^-?\d+(\.\d+)?$/.test(value.trim())) return [{ text: value, kind: 'number' }];
  return value
    .split(/([[\]()/:,]+)/)
    .map((text, index): Token => ({ text, kind: index % 2 === 1 ? 'sign' : 'text' }))
    .filter(({ text }) => text !== '');
}

export function tokensOf(line: string): readonly Token[] {
  if (line.trim() === '') return [];
  if (/^\s*[#!]/.test(line)) return [{ text: line, kind: 'comment' }];
  const equals = line.indexOf('=');
  if (equals < 0) return [{ text: line, kind: 'text' }];
  const key: readonly Token[] = equals > 0 ? [{ text: line.slice(0, equals), kind: 'key' }] : [];
  return [...key, { text: '=', kind: 'equals' }, ...valueTokens(line.slice(equals + 1))];
}

/**
 * The range of changed lines: from index `from` up to the last `same` lines, which are equal in both texts.
 */
export function changedLines(before: readonly string[], after: readonly string[]) {
  const shorter = Math.min(before.length, after.length);
  let from = 0;
  while (from < shorter && before[from] === after[from]) from++;
  let same = 0;
  while (same < shorter - from && before.at(-1 - same) === after.at(-1 - same)) same++;
  return { from, same };
}
