/** "61.7M": where the rough size of a number is enough. */
export const formatNumberShort = (number: number, language: string): string =>
  new Intl.NumberFormat(language, { notation: 'compact', maximumFractionDigits: 1 }).format(number);
