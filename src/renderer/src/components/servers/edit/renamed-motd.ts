import { escapeRegex } from '#shared/rules/escape-regex';
import { DEFAULT_MOTD_TEMPLATE, formatMotdWithVariables } from '#shared/rules/motd';
import { services } from '../../../lib/services';
import { MOTD_CODES } from './motd-text';

const LETTER = '[\\p{L}\\p{N}]';

/**
 * The message of a renamed server: the name is replaced where it appears as a separate word. A default
 * message without the name is created again, and any other message stays.
 */
export function renamedMotd(motd: string, from: string, to: string): string {
  if (from === to) return motd;
  const name = new RegExp(`(?<!${LETTER})${escapeRegex(from)}(?!${LETTER})`, 'gu');
  // Formatting codes before the name do not belong to the word.
  const parts = motd.split(MOTD_CODES);
  const renamed = parts.map((part, index) => (index % 2 === 0 && from ? part.replace(name, () => to) : part));
  if (renamed.some((part, index) => part !== parts[index])) return renamed.join('');
  // Only the default message names the product's website.
  if (!motd.includes(services.webDomain)) return motd;
  return formatMotdWithVariables(DEFAULT_MOTD_TEMPLATE, { serverName: to });
}
