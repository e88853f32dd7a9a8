const BYTE = '(?:25[0-5]|2[0-4]\\d|1\\d\\d|[1-9]?\\d)';
const IPV4 = new RegExp(`\\b${BYTE}(?:\\.${BYTE}){3}(?::\\d+)?\\b`, 'g');
const GROUP = '[\\da-f]{1,4}';
const SHORTENED = `(?:${GROUP}(?::${GROUP}){0,6})?::(?:${GROUP}(?::${GROUP}){0,6})?`;
const IPV6 = new RegExp(`(?<![/\\w])(?:(?:${GROUP}:){7}${GROUP}|${SHORTENED})(?!\\w)`, 'gi');

/** Removes IP addresses and Xbox ids of players from a console line. */
export const redactPii = (line: string): string =>
  line
    .replace(IPV4, '[REDACTED_IP]')
    // Addresses with ports are in brackets. This also removes the time in brackets at the beginning of many lines.
    .replace(/\[[\da-f:]+\]/gi, (text) => (text.includes(':') ? '[REDACTED_IP]' : text))
    .replace(IPV6, '[REDACTED_IP]')
    .replace(/(xuid[:\s]+)\d{10,}/gi, '$1[REDACTED_XUID]');
