import { inspect } from 'node:util';

/** The message of anything thrown: an error, a plain record of the backend, or a text. */
export function messageOf(error: unknown): string {
  if (typeof error !== 'object' || error === null) return String(error);
  const { message } = error as { message?: unknown };
  if (typeof message === 'string' && message) return message;
  // Node leaves the message empty when several addresses of one host have failed.
  return (
    codeOf(error) ??
    (error instanceof Error ? error.name : inspect(error, { breakLength: Number.POSITIVE_INFINITY }))
  );
}

/** The code of a system error, such as "ENOENT". */
export function codeOf(error: unknown): string | undefined {
  const code = typeof error === 'object' && error !== null ? (error as { code?: unknown }).code : undefined;
  return typeof code === 'string' ? code : undefined;
}

/** Also true when only the user's quota is used up. */
export const isDiskFull = (error: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes(codeOf(error) ?? '');
