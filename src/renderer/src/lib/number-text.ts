/** A rounded number, such as "61.7M". */
export const formatNumberShort = (number: number, language: string): string =>
  new Intl.NumberFormat(language, { notation: 'compact', maximumFractionDigits: 1 }).format(number);
