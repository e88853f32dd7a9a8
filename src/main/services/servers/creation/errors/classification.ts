import type { ServerErrorInfo } from '#shared/types/server-error-info';
import { redactPii } from './redact-pii';

/** How many of the last console lines tell why something failed. */
export const LOG_TAIL_LINES = 50;

/** Texts that stand in one line in this order, with anything between them. */
interface Phrase {
  readonly texts: readonly string[];
  /** Words that tell of another cause when they come later in the line. */
  readonly unless?: RegExp;
}

/** What a line shows a cause by. In a text, " … " stands for anything. Capitals do not count. */
type Sign = string | RegExp | Phrase;

/** Causes with their signs. Of several that one line shows, the upper one counts more. */
export type Patterns<Category extends string> = readonly (readonly [Category, readonly Sign[]])[];

type Descriptions<Category extends string> = Readonly<
  Record<Category, { readonly title: string; readonly description: string }>
>;

interface Cause<Category extends string> {
  readonly category: Category;
  /** What first showed it, redacted. Some failures say it without a line. */
  readonly line?: string;
}

const phrase = (text: string): Phrase => ({ texts: text.toLowerCase().split(' … ') });

/** The text, unless one of the words comes later in the line. */
export const without = (text: string, ...words: readonly string[]): Phrase => ({
  ...phrase(text),
  unless: new RegExp(`\\b(?:${words.join('|')})\\b`, 'i'),
});

/** Consoles write lines of any length. This reads each once, where a pattern would begin again at every word. */
function stands({ texts, unless }: Phrase, line: string): boolean {
  let end = 0;
  for (const text of texts) {
    const start = line.indexOf(text, end);
    if (start < 0) return false;
    end = start + text.length;
  }
  const last = texts.at(-1) ?? '';
  return !unless?.test(line.slice(line.lastIndexOf(last) + last.length));
}

/** Makes the function that finds the causes in console messages, the oldest first. Each may hold several lines. */
export function classifierFor<Category extends string>(
  patterns: Patterns<Category>,
): (messages: readonly string[]) => readonly Cause<Category>[] {
  const rows = patterns.map(([category, signs]) => ({
    category,
    signs: signs.map((sign) => (typeof sign === 'string' ? phrase(sign) : sign)),
  }));
  return (messages) => {
    const found = new Map<Category, string>();
    for (const message of messages) {
      const lines = message.toLowerCase().split('\n');
      const isShown = (sign: RegExp | Phrase) =>
        sign instanceof RegExp ? sign.test(message) : lines.some((line) => stands(sign, line));
      for (const { category, signs } of rows) {
        if (!found.has(category) && signs.some(isShown)) found.set(category, redactPii(message.trim()));
      }
    }
    return Array.from(found, ([category, line]) => ({ category, line }));
  };
}

/** Puts causes into words for the player. The first one counts as the cause. */
export function explain<Category extends string>(
  causes: readonly Cause<Category | 'unknown'>[],
  texts: Descriptions<Category | 'unknown'>,
): ServerErrorInfo {
  const [primary = { category: 'unknown' } as const, ...others] = causes;
  const descriptions = [primary, ...others].map(({ category }) => ({ category, ...texts[category] }));
  return {
    categories: descriptions.map(({ category }) => category),
    matchedLines: causes.flatMap(({ line }) => line ?? []),
    primaryCategory: primary.category,
    ...texts[primary.category],
    descriptions,
  };
}
