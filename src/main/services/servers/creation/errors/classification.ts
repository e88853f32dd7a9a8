import type { ServerErrorInfo } from '#shared/types/server-error-info';
import { redactPii } from './redact-pii';

/** The number of last console lines to search for a cause. */
export const LOG_TAIL_LINES = 50;

/** Texts that must occur in one line in this order. */
interface TextSequence {
  readonly texts: readonly string[];
  /** Words later in the line that indicate another cause. */
  readonly unless?: RegExp;
}

/** A pattern that indicates a cause. " … " matches any text; upper and lower case are equal. */
type Sign = string | RegExp | TextSequence;

/** Causes with their patterns. If a line matches several, the first cause counts more. */
export type Patterns<Category extends string> = readonly (readonly [Category, readonly Sign[]])[];

type Descriptions<Category extends string> = Readonly<
  Record<Category, { readonly title: string; readonly description: string }>
>;

interface Cause<Category extends string> {
  readonly category: Category;
  /** The first matching line, redacted. Missing if the error itself names the cause. */
  readonly line?: string;
}

const sequenceOf = (text: string): TextSequence => ({ texts: text.toLowerCase().split(' … ') });

/** Matches the text unless one of the words follows in the same line. */
export const without = (text: string, ...words: readonly string[]): TextSequence => ({
  ...sequenceOf(text),
  unless: new RegExp(`\\b(?:${words.join('|')})\\b`, 'i'),
});

/** A single pass over the line, because a regular expression would be slow for very long lines. */
function matchesSequence({ texts, unless }: TextSequence, line: string): boolean {
  let end = 0;
  for (const text of texts) {
    const start = line.indexOf(text, end);
    if (start < 0) return false;
    end = start + text.length;
  }
  const last = texts.at(-1) ?? '';
  return !unless?.test(line.slice(line.lastIndexOf(last) + last.length));
}

/** Creates a function that finds causes in console messages, ordered from oldest to newest. */
export function classifierFor<Category extends string>(
  patterns: Patterns<Category>,
): (messages: readonly string[]) => readonly Cause<Category>[] {
  const rows = patterns.map(([category, signs]) => ({
    category,
    signs: signs.map((sign) => (typeof sign === 'string' ? sequenceOf(sign) : sign)),
  }));
  return (messages) => {
    const lineByCategory = new Map<Category, string>();
    for (const message of messages) {
      const lines = message.toLowerCase().split('\n');
      const isShown = (sign: RegExp | TextSequence) =>
        sign instanceof RegExp ? sign.test(message) : lines.some((line) => matchesSequence(sign, line));
      for (const { category, signs } of rows) {
        if (!lineByCategory.has(category) && signs.some(isShown))
          lineByCategory.set(category, redactPii(message.trim()));
      }
    }
    return Array.from(lineByCategory, ([category, line]) => ({ category, line }));
  };
}

/** Describes the causes for the user. The first one is the primary cause. */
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
