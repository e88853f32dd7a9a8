interface Before {
  readonly value: string;
  readonly length: number;
  /** The code was rejected: the next digit starts a new one. */
  readonly isWrong?: boolean;
}

/** The digits of the code after the field's text has changed. */
export function enteredCode(text: string, { value, length, isWrong = false }: Before): string {
  const digits = text.replace(/\D/g, '');
  const added = digits.startsWith(value) ? digits.slice(value.length) : '';
  const isNextTry = isWrong && value.length === length && added !== '';
  const isPastedCode = added.length >= length;
  return (isNextTry || isPastedCode ? added : digits).slice(0, length);
}
