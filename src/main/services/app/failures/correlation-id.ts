/** Ties a stored failure, its analytics event and the log lines of one operation together. */
export const generateCorrelationId = (prefix = 'op'): string =>
  `${prefix}_${Math.random().toString(36).slice(2, 8)}`;
