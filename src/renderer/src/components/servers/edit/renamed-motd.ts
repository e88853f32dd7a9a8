import { escapeRegex } from '#shared/rules/escape-regex';
import { DEFAULT_MOTD_TEMPLATE, formatMotdWithVariables } from '#shared/rules/motd';
import { services } from '../../../lib/services';
import { MOTD_CODES } from './motd-text';

const LETTER = '[\\p{L}\\p{N}]';

/**
 * The message of a renamed server: the name is replaced where it appears as a separate word, unless the user has
 * written the new one already. A default message without the name is created again, and any other message stays.
 */
export function renamedMotd(motd: string, from: string, to: string): string {
  if (from === to) return motd;
  // One name may contain the other, as "Harbour-2" does, so the longer one is looked for first.
  const names = [from, to].filter(Boolean).sort((one, other) => other.length - one.length);
  const name = new RegExp(`(?<!${LETTER})(?:${names.map(escapeRegex).join('|')})(?!${LETTER})`, 'gu');
  // Formatting codes before the name do not belong to the word.
  const parts = motd.split(MOTD_CODES);
  let hasName = false;
  const replace = () => {
    hasName = true;
    return to;
  };
  const renamed = parts.map((part, index) => (index % 2 === 0 ? part.replace(name, replace) : part));
  if (hasName) return renamed.join('');
  // Only the default message names the product's website.
  if (!motd.includes(services.webDomain)) return motd;
  return formatMotdWithVariables(DEFAULT_MOTD_TEMPLATE, { serverName: to });
}
