import type { ServerErrorInfo } from '#shared/types/server-error-info';
import { redactPii } from './redactPii';

/** How many of the last console lines tell why something failed. */
export const LOG_TAIL_LINES = 50;

/**
 * What a line shows a cause by: texts that stand in it in this order, with anything between them where " … " is
 * written, or a pattern. Capitals do not count.
 */
export type Sign = string | RegExp | Phrase;

interface Phrase {
  readonly texts: readonly string[];
  /** Words that tell of another cause when they come later in the line. */
  readonly unless?: RegExp;
}

/** Each cause with its signs. Of several that one line shows, the first one counts most. */
export type Patterns<Category extends string> = readonly (readonly [
  category: Category,
  ...signs: readonly Sign[],
])[];

export type Descriptions<Category extends string> = Readonly<
  Record<Category, { readonly title: string; readonly description: string }>
>;

export interface Classification<Category extends string = string> {
  readonly categories: readonly Category[];
  /** The line that first showed each category, redacted. */
  readonly matchedLines: readonly string[];
}

const phrase = (text: string): Phrase => ({ texts: text.toLowerCase().split(' … ') });

/** The phrase, unless one of the words comes later in the line. */
export const without = (text: string, ...words: readonly string[]): Phrase => ({
  ...phrase(text),
  unless: new RegExp(`\\b(?:${words.join('|')})\\b`, 'i'),
});

/** Lines may be of any length: this looks at each character once, where a pattern would start over and over. */
function holds(line: string, { texts, unless }: Phrase): boolean {
  let end = 0;
  for (const text of texts) {
    const start = line.indexOf(text, end);
    if (start < 0) return false;
    end = start + text.length;
  }
  if (!unless) return true;
  const last = texts.at(-1) ?? '';
  return !unless.test(line.slice(line.lastIndexOf(last) + last.length));
}
