interface Before {
  readonly value: string;
  readonly length: number;
  /** It was refused: whatever is written behind it begins the next try. */
  readonly isWrong?: boolean;
}

/** The digits of a code after its text has changed. */
export function codeAfter(text: string, { value, length, isWrong = false }: Before): string {
  const digits = text.replace(/\D/g, '');
  const isNextTry = isWrong && value.length === length && digits.length > length && digits.startsWith(value);
  return digits.slice(isNextTry ? length : 0).slice(0, length);
}
