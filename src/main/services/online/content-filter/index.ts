import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { escapeRegex } from '#shared/rules/escape-regex';
import { application } from '../../../application';

/** Masks banned words in names that other users see. */
export class ContentFilter {
  /** Undefined until the list is first needed. */
  #words: readonly string[] | undefined;

  constructor(private readonly builtInList: string) {}

  /** Any value but an array results in an empty list. */
  setBannedWords(words: unknown): void {
    this.#words = Array.isArray(words) ? words.filter(Boolean).map(String) : [];
  }

  /** Loads the list from a file. The current list stays if the file contains no list. */
  loadBannedWordsFromJson(path: string): void {
    try {
      const read: unknown = JSON.parse(readFileSync(path, 'utf8'));
      if (Array.isArray(read)) this.setBannedWords(read.map(String));
    } catch {
      // Keep the current list.
    }
  }

  /** Replaces each banned word with asterisks, also inside longer words. */
  sanitizeString<Input extends string | null | undefined>(input: Input): Input | string {
    if (!input) return input;
    // In the order of the list, so that each word is applied to the result of the previous ones.
    return this.#bannedWords().reduce((masked, entry) => {
      const word = entry.trim();
      if (!word) return masked;
      return masked.replace(new RegExp(escapeRegex(word), 'gi'), (match) => '*'.repeat(match.length));
    }, input as string);
  }

  sanitizeUsername(name: string | null | undefined): string {
    return this.sanitizeString(name ?? '');
  }

  sanitizeServerName(name: string | null | undefined): string {
    return this.sanitizeString(name ?? '');
  }

  containsBanned(input: string | null | undefined): boolean {
    const text = input?.toLowerCase();
    return Boolean(text) && this.#bannedWords().some((word) => text?.includes(word.toLowerCase()));
  }

  #bannedWords(): readonly string[] {
    if (!this.#words) this.loadBannedWordsFromJson(this.builtInList);
    this.#words ??= [];
    return this.#words;
  }
}

export const contentFilter = new ContentFilter(join(application.resourcesDir, 'banned-words.json'));
