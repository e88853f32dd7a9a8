/** A text as a pattern that finds just this text, also with the `u` flag. */
export const escapeRegex = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
