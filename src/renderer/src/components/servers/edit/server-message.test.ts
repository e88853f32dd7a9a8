/*
 * Checks which property holds the message, and how Bedrock's single line is made from typed text.
 */
import { expect, it } from 'vitest';
import { messageFor, messageKeyOf } from './server-message';

it.each([
  ['paper', 'motd', '   §aHello; you\n there'],
  ['bedrock', 'server-name', '§aHello, you there'],
] as const)('the message of a %s server is its %s', (serverType, key, message) => {
  const server = { serverType };
  expect(messageKeyOf(server)).toBe(key);
  expect(messageFor(server, '   §aHello; you\n there')).toBe(message);
  // Escapes typed as in the properties file give the same result.
  expect(messageFor(server, '   \\u00A7aHello; you\\n there')).toBe(message);
});
