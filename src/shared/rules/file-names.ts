/** Whether a file is a jar by its name. On some drives, macOS stores attributes of `a.jar` in `._a.jar`. */
export const isJar = (name: string): boolean => /^(?!\._).+\.jar$/i.test(name);

/** The name of a jar with the ending in lower case, because loaders ignore "LAMPS.JAR". */
export const withJarEnding = (name: string): string => name.replace(/\.jar$/i, '.jar');

/**
 * The same text for all spellings that Windows or macOS treat as one name: with upper or lower case, and with accents
 * as part of their letters or after them.
 */
export const anySpellingOf = (name: string): string => name.normalize('NFC').toLowerCase();
