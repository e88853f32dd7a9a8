import { escapeRegex } from '#shared/rules/escape-regex';
import { DEFAULT_MOTD_TEMPLATE, formatMotdWithVariables } from '#shared/rules/motd';
import { services } from '../../../lib/services';
import { MOTD_CODES } from './motd-text';

const LETTER = '[\\p{L}\\p{N}]';

/**
 * The message of a server that gets another name: the name changes in it, too, where it stands as a word of its own. Our
 * own message without the name is made anew, and any other one stays.
 */
export function renamedMotd(motd: string, from: string, to: string): string {
  if (from === to) return motd;
  const name = new RegExp(`(?<!${LETTER})${escapeRegex(from)}(?!${LETTER})`, 'gu');
  // A code is no letter before the name, and no part of it.
  const parts = motd.split(MOTD_CODES);
  const renamed = parts.map((part, index) => (index % 2 === 0 && from ? part.replace(name, () => to) : part));
  if (renamed.some((part, index) => part !== parts[index])) return renamed.join('');
  if (!motd.includes(services.webDomain)) return motd;
  return formatMotdWithVariables(DEFAULT_MOTD_TEMPLATE, { serverName: to });
}
