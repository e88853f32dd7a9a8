/** Whether a file is a jar by its name. On some drives, macOS stores attributes of `a.jar` in `._a.jar`. */
export const isJar = (name: string): boolean => /^(?!\._).+\.jar$/i.test(name);

/** The name of a jar with the ending in lower case, because loaders ignore "LAMPS.JAR". */
export const withJarEnding = (name: string): string => name.replace(/\.jar$/i, '.jar');

/**
 * Windows and macOS treat names as equal that differ in upper and lower case, or in how accented letters are stored.
 * This returns the same text for all of them.
 */
export const normalSpellingOf = (name: string): string => name.normalize('NFC').toLowerCase();
