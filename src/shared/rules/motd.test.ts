/*
 * Checks the path of a message of the day from template to centred text. Centring trims a line,
 * removes its codes and estimates the remaining width, so the earlier tables cover the steps on
 * which the later ones depend. Widths are in pixels of the game.
 */
import { expect, test } from 'vitest';
import {
  centerMinecraftText,
  DEFAULT_MOTD_TEMPLATE,
  estimateMinecraftLineWidth,
  formatMotdWithVariables,
  stripMinecraftFormatting,
  trimMinecraftLine,
} from './motd';

// The long colour code has to go before the short ones: §x is no short code and would be left
// behind. The last code is written as a backslash and letters, not as the character §.
test.each([
  ['§x§1§2§3§a§B§cRed §lbold §rplain \\u00A7aescaped', 'Red bold plain escaped'],
  ['Tom&Emma, 5§ and &#12abef stay', 'Tom&Emma, 5§ and &#12abef stay'],
])('%s is "%s" without its codes', (text, plain) => {
  expect(stripMinecraftFormatting(text)).toBe(plain);
});

test.each([
  ['  §6  §l  My  Title ', '§6§lMy  Title'],
  ['§x§1§2§a§b§e§f \t§aA', '§x§1§2§a§b§e§f§aA'],
  [' & b', '& b'],
  ['  ', ''],
])('"%s" is trimmed to "%s"', (line, trimmed) => {
  expect(trimMinecraftLine(line)).toBe(trimmed);
});

// Half of the free width is divided by 4 pixels per space and rounded: "Hello" is 24 wide, and
// (260 - 24) / 2 / 4 = 29.5 gives 30. Any free width gives at least one space.
test.each([
  ['Hello', 30],
  ['§lHello', 29],
  ['My Server', 26],
  // 43 letters of 6 pixels, plus one of 2 pixels or none
  ['a'.repeat(43), 1],
  [`${'a'.repeat(43)}i`, 0],
  ['', 0],
])('"%s" gets %i spaces, however often it is centred', (line, spaces) => {
  const centred = ' '.repeat(spaces) + line;
  expect(centerMinecraftText(line)).toBe(centred);
  expect(centerMinecraftText(centred)).toBe(centred);
});

test('letters have different widths, and bold ones are a pixel wider', () => {
  expect(estimateMinecraftLineWidth('Hello')).toBe(24);
  expect(estimateMinecraftLineWidth('Hello', true)).toBe(29);
  // The emoji is two UTF-16 units but one code point, so it counts as a single letter of the usual
  // width.
  expect(estimateMinecraftLineWidth('🐉')).toBe(6);
});

// Only a text that contains the site's address is centred. A variable that is not given stays in
// the text, while a blank one gets a default. "$&" must survive literally, which is why the
// replacement is a function.
test.each([
  [DEFAULT_MOTD_TEMPLATE, { serverName: ' ' }, /^ +Minecraft Server\n +SelfHosted with §9\S+$/],
  ['%SERVERNAME%: %ServerType%', { serverName: '$& fun', serverType: 'spigot' }, /^\$& fun: Spigot$/],
  ['%servertype% %servername%', { serverType: ' NEOFORGE' }, /^NeoForge %servername%$/],
  ['%servertype%', { serverType: '' }, /^Minecraft$/],
])('%j is filled with %j', (template, variables, filled) => {
  expect(formatMotdWithVariables(template, variables)).toMatch(filled);
});
