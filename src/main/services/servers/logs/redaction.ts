import { setImmediate } from 'node:timers/promises';
import { redactText } from '../../app/redaction';

const OCTET = '(?:25[0-5]|2[0-4]\\d|1\\d\\d|[1-9]?\\d)';
/** Letters before an address are part of another word, unless they are a colour such as "§f". */
const IPV4 = new RegExp(
  `(?<!\\.|(?<!§)[a-z\\d])(?!127\\.|0\\.0\\.0\\.0)(?:${OCTET}\\.){3}${OCTET}(?!\\w|\\.\\w)`,
  'gi',
);

/** Versions with four numbers, which support has to read, by the text before and after them in their line. */
const VERSIONS: readonly (readonly [before: RegExp, after: RegExp])[] = [
  [/\bv(?:ersion)?:? ?'?$/i, /^/],
  [/\bengine:[* `]{0,4}$/i, /^/],
  [/^/, /^\+\d|^ or (?:later|above|newer)\b/], // 17.0.8.1+1
  [/[\w-]$/, /^[\w.+-]{0,80}\.(?:jar|zip)\b/], // jei-15.2.0.27.jar
  [/^/, /^-(?:alpha|beta|rc|snapshot|release)/i],
  // Ranges, as in [15.2.0.27,) and [15.2,15.3.0.4)
  [/\[$/, /^,[\w.-]{0,40}\)/],
  [/\[[\w.-]{1,40},$/, /^\)/],
  // Lists of mods
  [/\.jar *\|.*\| *$/, /^ *\|/],
  [/\| *$/, /^ *\| *(?:DONE|.*\.jar)\b/],
  [/(?:\t-|--) [a-z][a-z\d_-]{1,63} $/, /^/],
  [/\bmod '[^']{1,80}' \([\w-]{1,64}\) $/i, /^/],
  [/\w\{$/, /^\} \[[^\]]{1,80}\] \(/],
  [/^\t\t[^\t]{1,80} $/, /^ \([a-z][a-z\d_-]{1,63}\)\s*$/],
  [/Currently, .{1,120} is (?:§\w)*$/, /^/],
];

/** Long enough for a row of a table. */
const CONTEXT = 400;

function redactAddress(address: string, at: number, text: string): string {
  const before =
    text
      .slice(Math.max(0, at - CONTEXT), at)
      .split('\n')
      .at(-1) ?? '';
  const end = at + address.length;
  const [after = ''] = text.slice(end, end + CONTEXT).split('\n', 1);
  return VERSIONS.some((forms) => forms[0].test(before) && forms[1].test(after)) ? address : '[address]';
}

const GROUP = '[\\da-f]{1,4}';

/** Patterns of other personal data. */
const PERSONAL: readonly (readonly [RegExp, replacement: string])[] = [
  [new RegExp(`(?<![\\w:.])(?:${GROUP}:){7}${GROUP}(?![\\w:])`, 'gi'), '[address]'],
  [new RegExp(`(?<![\\w:.])(?=[a-f:]*\\d)(?:${GROUP}:){1,6}(?::${GROUP}){1,6}(?![\\w:])`, 'gi'), '[address]'],
  [/[\w.+-]{1,64}@(?:[\w-]{1,63}\.)+[a-z]{2,}\b/gi, '[e-mail]'],
  [/([\\/]{1,2})(Users|home)\1(?!\[user\])[^\\/\s"':;,)]+/g, '$1$2$1[user]'],
  [/^((?:USER(?:NAME|DOMAIN)?|LOGNAME|COMPUTERNAME|HOSTNAME)=).*$/gm, '$1[user]'],
  [/(--\w*(?:token|password|secret)) +\S+/gi, '$1 [REDACTED]'],
];

const redactPart = (text: string): string =>
  PERSONAL.reduce(
    (left, [pattern, replacement]) => left.replace(pattern, replacement),
    redactText(text).replace(IPV4, redactAddress),
  );

const PART = 128 * 1024;

/**
 * Removes secrets and personal data from a log, because everyone with the link can read a shared log. Works in parts,
 * so that a long log does not block the host.
 */
export async function redactLog(log: string): Promise<string> {
  const parts: string[] = [];
  for (let from = 0; from < log.length; ) {
    const lineEnd = log.indexOf('\n', from + PART);
    const to = lineEnd < 0 ? log.length : lineEnd + 1;
    parts.push(redactPart(log.slice(from, to)));
    from = to;
    await setImmediate();
  }
  return parts.join('');
}
