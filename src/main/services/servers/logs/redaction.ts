import { setImmediate } from 'node:timers/promises';
import { redactText } from '../../app/redaction';

const OCTET = '(?:25[0-5]|2[0-4]\\d|1?\\d?\\d)';
const GROUP = '[\\da-f]{1,4}';

/**
 * Patterns of personal data, such as IP addresses. The first one leaves out versions with four numbers, which support
 * has to read: those of mods, as in "jei |15.2.0.27 |" and "15.2.0.27 or later", and that of the web engine.
 */
const PERSONAL: readonly (readonly [RegExp, replacement: string])[] = [
  [
    new RegExp(
      `(?<![\\w.|-]|\\bv(?:ersion)?:? ?|\\bengine:[* \`]{0,4}|(?:\\t-|--) \\S{1,80} |\\bmod '[^'\\n]{1,80}' \\([\\w-]{1,64}\\) )(?!127\\.|0\\.0\\.0\\.0)(?:${OCTET}\\.){3}${OCTET}(?![\\w-]|\\.\\w|,[)\\]\\d]| or (?:later|above|newer))`,
      'gi',
    ),
    '[address]',
  ],
  [new RegExp(`(?<![\\w:.])(?:${GROUP}:){7}${GROUP}(?![\\w:])`, 'gi'), '[address]'],
  [new RegExp(`(?<![\\w:.])(?=[a-f:]*\\d)(?:${GROUP}:){1,6}(?::${GROUP}){1,6}(?![\\w:])`, 'gi'), '[address]'],
  [/[\w.+-]{1,64}@(?:[\w-]{1,63}\.)+[a-z]{2,}\b/gi, '[e-mail]'],
  [/([\\/]{1,2})(Users|home)\1(?!\[user\])[^\\/\s"':;,)]+/g, '$1$2$1[user]'],
  [/^((?:USER(?:NAME|DOMAIN)?|LOGNAME|COMPUTERNAME|HOSTNAME)=).*$/gm, '$1[user]'],
  [/(--\w*(?:token|password|secret)) +\S+/gi, '$1 [REDACTED]'],
];

const redactPart = (text: string): string =>
  PERSONAL.reduce((left, [found, replacement]) => left.replace(found, replacement), redactText(text));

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
