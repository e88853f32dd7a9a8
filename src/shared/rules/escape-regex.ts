/** Escapes a text for a regular expression, also with the `u` flag. */
export const escapeRegex = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
