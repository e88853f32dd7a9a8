interface Before {
  readonly value: string;
  readonly length: number;
  /** The code was rejected: the next digit starts a new one. */
  readonly isWrong?: boolean;
}

/** The digits of the code after the field's text has changed. */
export function enteredCode(text: string, { value, length, isWrong = false }: Before): string {
  const digits = text.replace(/\D/g, '');
  const isNextTry = isWrong && value.length === length && digits.length > length && digits.startsWith(value);
  return digits.slice(isNextTry ? length : 0).slice(0, length);
}
