/** A number that is always the same for the same name, to choose colours by. */
export function nameNumber(name: string): number {
  let number = 0x811c9dc5;
  for (const character of name) number = Math.imul(number ^ (character.codePointAt(0) ?? 0), 0x01000193);
  // The lowest digits decide, and they hardly differ until the others are mixed in.
  number = Math.imul(number ^ (number >>> 16), 0x85ebca6b);
  number = Math.imul(number ^ (number >>> 13), 0xc2b2ae35);
  return (number ^ (number >>> 16)) >>> 0;
}
