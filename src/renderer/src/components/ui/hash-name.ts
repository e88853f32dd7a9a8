/** A stable hash of a name (FNV-1a), used to choose colours. */
export function hashName(name: string): number {
  let number = 0x811c9dc5;
  for (const character of name) number = Math.imul(number ^ (character.codePointAt(0) ?? 0), 0x01000193);
  // Mixes the higher bits into the lowest ones, which choose the colour and differ too little on their own.
  number = Math.imul(number ^ (number >>> 16), 0x85ebca6b);
  number = Math.imul(number ^ (number >>> 13), 0xc2b2ae35);
  return (number ^ (number >>> 16)) >>> 0;
}
