import { describe, expect, test } from 'vitest';
import {
  escapePropertyValueForFile,
  parseServerPropertiesRobust,
  propertiesTextFor,
  serializeServerProperties,
  serializeServerPropertiesRobust,
  updateServerPropertiesRobust,
} from './server-properties';

const rewritten = (text: string, updates = {}) =>
  serializeServerPropertiesRobust(updateServerPropertiesRobust(parseServerPropertiesRobust(text), updates));

test.each([
  ['server-port=25565', 25565],
  ['pvp = TRUE', true],
  ['view-distance=-1.5', -1.5],
  ['generator=+5', '+5'],
  ['level-seed= -123456789012345678901 ', '-123456789012345678901'],
  ['motd=2024', '2024'],
  ['server-name=1.20', '1.20'],
  ['level-name=K\\u00fcste \\u4e16', 'Küste 世'],
  ['motd=false', false],
  ['motd=  The game drops blanks here', 'The game drops blanks here'],
  ['motd=\\u00a76Caf\\u00E9 \\ud83d\\ude00 \\u0041', '§6Café 😀 \\u0041'],
  ['level-seed=\\u00e9t\\u00e9', 'été'],
  ['motd=\\u00a76Gold\\nsecond line = fine ', '§6Gold\nsecond line = fine '],
])('%s reads as %j', (line, value) => {
  expect(Object.values(parseServerPropertiesRobust(line).properties)).toEqual([value]);
});

test.each([
  ['1.19.4', 'fabric', '# é\nmotd=\\u00a76Caf\\u00e9 \\ud83d\\ude00 \\\\\\u00e9 \\u00e9\npvp=true'],
  ['1.20', 'fabric', undefined],
  ['24w14a', 'fabric', undefined],
  ['', 'fabric', undefined],
  ['1.19.83', 'bedrock', undefined],
] as const)('letters for %s on %s have the encoding of that game', (version, serverType, expected) => {
  const text = '# é\nmotd=§6Café 😀 \\\\é \\é\npvp=true';
  expect(propertiesTextFor({ version, serverType }, text)).toBe(expected ?? text);
});

test('a new text keeps the line breaks of the old one, and the encoding of unchanged lines', () => {
  const present = 'level-name=Fjörd\r\nmotd=Café\r\n';
  expect(propertiesTextFor({ version: '1.19.4' }, 'level-name=Fjörd\nmotd=Bistró\n', present)).toBe(
    'level-name=Fjörd\r\nmotd=Bistr\\u00f3\r\n',
  );
});

describe('an edit', () => {
  test('changes only its own lines', () => {
    const text = [
      '#Minecraft server properties',
      '! by hand',
      ' ',
      'level-name=1.20',
      'rcon.password=007',
      'motd=  \\u00A7aHello\\nworld\\\\',
      'level-type=minecraft\\:normal',
      'resource-pack: https://example.org/pack.zip',
      'pvp=true',
      ' difficulty = Easy',
      'pvp=true',
      '=nothing',
      'spawn-monsters = TRUE',
      '',
    ];
    const expected = text.with(8, 'pvp=false').with(10, 'pvp=false');
    const changes = { 'level-name': '1.20', 'spawn-monsters': true, pvp: false, 'max-players': 5 };
    for (const lineBreak of ['\n', '\r\n']) {
      expect(rewritten(text.join(lineBreak), changes)).toBe([...expected, 'max-players=5'].join(lineBreak));
    }
  });

  test('keeps the encoding of existing letters', () => {
    expect(rewritten('motd=\\u00A7aHi\nserver-name=§aHi', { motd: '§bHi', 'server-name': '§bHi' })).toBe(
      'motd=\\u00a7bHi\nserver-name=§bHi',
    );
  });

  test('adds properties to an empty file', () => {
    expect(rewritten('', { 'server-port': '25565' })).toBe('\nserver-port=25565');
  });
});

describe('a value', () => {
  test.each([
    ['two lines', 'one\r\ntwo\rthree\nfour', 'one\\ntwo\\nthree\\nfour'],
    ['a line that would swallow the next', 'C:\\worlds\\', 'C:\\worlds\\\\'],
    ['a backslash before a line break', 'one\\\ntwo', 'one\\\\\\ntwo'],
    ['a backslash between blanks', 'a \\ b \\\\ c\n\\ d', 'a \\\\ b \\\\\\\\ c\\n\\\\ d'],
    ['blanks at its beginning, as the game writes them', '   Welcome', '\\   Welcome'],
    ['a backslash and a blank at its beginning', '\\ Welcome', '\\\\ Welcome'],
    ['what only looks like a character code', '\\user', '\\\\user'],
  ])('with %s stays one value and is read unchanged', (_, value, written) => {
    expect(escapePropertyValueForFile(value)).toBe(written);
    const { lines, properties } = parseServerPropertiesRobust(
      serializeServerProperties({ motd: value, pvp: true }),
    );
    expect(lines).toHaveLength(2);
    expect(properties).toEqual({ motd: value.replace(/\r\n?/g, '\n'), pvp: true });
  });
});
