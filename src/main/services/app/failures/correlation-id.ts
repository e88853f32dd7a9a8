/** An id shared by the stored failure, the analytics event and the log lines of one operation. */
export const generateCorrelationId = (prefix = 'op'): string =>
  `${prefix}_${Math.random().toString(36).slice(2, 8)}`;
