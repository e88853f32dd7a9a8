import { homedir } from 'node:os';
import { plainData } from './plain-data';

export { plainData };

const MAX_STACK_LINES = 10;
const SECRET_WORDS = 'token|secret|password|passwd|bearer|auth|(?:api|secret|private|access)[-_ ]?key';
const MASK = '[REDACTED]';

/** In JSON, also in JSON that is quoted inside a text: `"access_token":"…"`. */
const SECRET_IN_JSON = new RegExp(
  `((?:${SECRET_WORDS})(\\\\*")\\s*:\\s*)\\2(?:\\\\.|[^\\\\])*?(?:\\2|$)`,
  'gis',
);
/**
 * `token=…`, `Password: "…"`, `secret_key = "…"`, `'x-auth-token': '…'`. Before a blank, an equals sign must
 * follow.
 */
const SECRET_AFTER_SIGN = new RegExp(
  `(${SECRET_WORDS})('?)(?:[:=]|[ \\t]+=)\\s*(?:"[^"]*"|'[^']*'|[^\\s,]+)`,
  'gi',
);
/** As in request headers. "bearer token" and "bearer auth" are words in a sentence, not tokens. */
const BEARER_TOKEN = /\b(bearer)\s+(?!(?:token|auth\w*)\b)[^\s,"'\\]+/gi;
const SECRET_KEY = new RegExp(`(?:${SECRET_WORDS})$`, 'i');
/** In JSON, the backslashes are doubled. */
const USER_FOLDER = /[a-z]:([\\/]{1,2})Users\1[^\\/\r\n]*/gi;

/** Removes the user's home folder, name and secrets from a text. */
export function redactText(text: string, home = homedir()): string {
  return (home.length > 3 ? text.replaceAll(home, '~') : text)
    .replace(USER_FOLDER, (_, slash: string) => `C:${slash}Users${slash}[user]`)
    .replace(BEARER_TOKEN, `$1 ${MASK}`)
    .replace(SECRET_IN_JSON, `$1$2${MASK}$2`)
    .replace(SECRET_AFTER_SIGN, `$1$2=${MASK}`);
}

export function redactStack(stack: string, home?: string): string {
  const lines = redactText(stack, home).split('\n');
  const dropped = lines.length - MAX_STACK_LINES;
  if (dropped <= 0) return lines.join('\n');
  return `${lines.slice(0, MAX_STACK_LINES).join('\n')}\n  ... (+${dropped} frames truncated)`;
}

function redactPlain(value: unknown, home?: string): unknown {
  if (typeof value === 'string') return redactText(value, home);
  if (Array.isArray(value)) return value.map((item) => redactPlain(item, home));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, inner]) => [
      key,
      typeof inner === 'string' && SECRET_KEY.test(key) ? MASK : redactPlain(inner, home),
    ]),
  );
}

/** Redacts every text in the details of a failure. */
export function redactDetails(
  details: Readonly<Record<string, unknown>>,
  home?: string,
): Readonly<Record<string, unknown>> {
  return redactPlain(plainData(details), home) as Readonly<Record<string, unknown>>;
}
