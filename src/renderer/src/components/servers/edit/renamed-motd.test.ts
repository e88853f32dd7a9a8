/*
 * Checks when a rename changes the message: whole words only, and never twice for a name already
 * written.
 */
import { expect, it } from 'vitest';
import { DEFAULT_MOTD_TEMPLATE, formatMotdWithVariables } from '#shared/rules/motd';
import { renamedMotd } from './renamed-motd';

/**
 * The default message as it is created for a server of this name.
 */
const usual = (serverName: string) => formatMotdWithVariables(DEFAULT_MOTD_TEMPLATE, { serverName });

// "$&" must arrive literally, not as a replacement pattern. In the last row the old name is
// missing, but the default message is created again.
it.each([
  ['§6§lFriday §8» Friday!', 'Friday', 'Sunday', '§6§lSunday §8» Sunday!'],
  ['§aWelcome to a server', 'a', 'b', '§aWelcome to b server'],
  ['Fridays are fun', 'Friday', 'Sunday', 'Fridays are fun'],
  ['My (old) one.', '(old)', '$&', 'My $& one.'],
  ['Welcome to Friday-Harbour!', 'Friday-Harbour', 'Sunday-Bay', 'Welcome to Sunday-Bay!'],
  ['Hello', '', 'New', 'Hello'],
  ['Welcome to Harbour-2', 'Harbour', 'Harbour-2', 'Welcome to Harbour-2'],
  ['Welcome to Harbour-2', 'Harbour-2', 'Harbour', 'Welcome to Harbour'],
  [`Harbour-2 on ${usual('x')}`, 'Harbour', 'Harbour-2', `Harbour-2 on ${usual('x')}`],
  [usual('Other'), 'Friday', 'Sunday', usual('Sunday')],
])('updates the message "%s" when the server "%s" is renamed to "%s"', (motd, from, to, expected) => {
  expect(renamedMotd(motd, from, to)).toBe(expected);
});
