import { describe, expect, test } from 'vitest';
import {
  escapePropertyValueForFile,
  levelNameOf,
  parseServerPropertiesRobust,
  propertiesTextFor,
  serializeServerPropertiesRobust,
  updateServerPropertiesRobust,
  withProperties,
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
  ['motd=\\u00a76Caf\\u00E9 \\ud83d\\ude00 \\u0041', '§6Café 😀 A'],
  ['level-seed=\\u00e9t\\u00e9', 'été'],
  ['motd=\\u00a76Gold\\nsecond line = fine ', '§6Gold\nsecond line = fine '],
  ['level-type=minecraft\\:normal', 'minecraft:normal'],
  ['motd=\\\\_ \\_ C:\\temp \\user', '\\_ _ C:\temp user'],
  ['white-list=true ', false],
])('%s reads as %j', (line, value) => {
  expect(Object.values(parseServerPropertiesRobust(line).properties)).toEqual([value]);
});

const OFF = { 'online-mode': false };

test.each([
  ['a colon', 'online-mode: false', OFF],
  ['a blank', ' online-mode\tfalse', OFF],
  ['a blank and another separator', 'motd : = a', { motd: '= a' }],
  ['escapes in the key', 'online\\-mode=false\n\\u0061\\ b\\=c=1', { ...OFF, 'a b=c': 1 }],
  ['a lone carriage return', '#Old\ronline-mode=false\rpvp=true', { ...OFF, pvp: true }],
  ['a continued key', 'online-\\\r\n  \\\n\tmode=false', OFF],
  ['a continued value', 'motd=a\\\n  #b\\\\\npvp=true', { motd: 'a#b\\', pvp: true }],
  ['a comment with a backslash at its end', '!a\\\nonline-mode=false', OFF],
  ['a repeated key', 'online-mode=true\nonline-mode:false', OFF],
  ['a key alone', 'online-mode\n', { 'online-mode': '' }],
])('Java reads %s', (_, text, properties) => {
  const parsed = parseServerPropertiesRobust(text);
  expect(parsed.properties).toEqual(properties);
  expect(serializeServerPropertiesRobust(parsed)).toBe(text);
});

test('Bedrock reads only "key=value", without escapes', () => {
  const text = '# a\npvp: true\nserver-name=C:\\new\\\r\nmax-players = 5\nlevel-name: a=b';
  const parsed = parseServerPropertiesRobust(text, 'bedrock');
  expect(parsed.properties).toEqual({ 'server-name': 'C:\\new\\', 'max-players': 5, 'level-name: a': 'b' });
  const changed = updateServerPropertiesRobust(parsed, { 'max-players': 6, 'server-name': '\\_/\n' });
  expect(serializeServerPropertiesRobust(changed)).toBe(
    '# a\npvp: true\nserver-name=\\_/\\n\r\nmax-players=6\nlevel-name: a=b',
  );
});

test.each([
  ['level-name: caves', 'caves'],
  ['level-name=1.20', '1.20'],
  ['LevelName=old', 'old'],
  ['level-name=', 'world'],
  ['level-name=world/', 'world'],
  ['level-name=./saves//cove/.', 'saves/cove'],
  ['level-name=../cove', '../cove'],
  ['level-name=/mnt/cove', '/mnt/cove'],
  ['level-name=./', '.'],
])('the world of %j is %s', (text, world) => {
  expect(levelNameOf(parseServerPropertiesRobust(text))).toBe(world);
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

  test.each([
    [
      'replaces a continued line as a whole',
      'motd=a\\\n b\\\n c\npvp=true',
      { motd: 'd' },
      'motd=d\npvp=true',
    ],
    ['ends a line that would continue', 'motd=Cheers \\', { pvp: true }, 'motd=Cheers \\\n\npvp=true'],
    ['ends a line that continues in an empty one', 'motd=a \\\r ', { pvp: true }, 'motd=a \\\r \n\npvp=true'],
    ['uses the separator of the file', 'a: 1\rb 2', { b: 3, c: 4 }, 'a: 1\rb=3\rc=4'],
  ])('%s', (_, text, changes, expected) => {
    expect(rewritten(text, changes)).toBe(expected);
  });

  test('adds properties to an empty file', () => {
    expect(rewritten('', { 'server-port': '25565' })).toBe('\nserver-port=25565');
  });
});

describe('a value', () => {
  test.each([
    ['two lines', 'one\r\ntwo\rthree\nfour', 'one\\ntwo\\nthree\\nfour'],
    ['backslashes', '¯\\_(ツ)_/¯ C:\\temp\\', '¯\\\\_(ツ)_/¯ C:\\\\temp\\\\'],
    ['a backslash before a line break', 'one\\\ntwo', 'one\\\\\\ntwo'],
    ['a backslash between blanks', 'a \\ b \\\\ c\n\\ d', 'a \\\\ b \\\\\\\\ c\\n\\\\ d'],
    ['blanks at its beginning, as the game writes them', '   Welcome', '\\   Welcome'],
    ['a backslash and a blank at its beginning', '\\ Welcome', '\\\\ Welcome'],
    ['what only looks like a character code', '\\user', '\\\\user'],
  ])('with %s stays one value and is read unchanged', (_, value, written) => {
    expect(escapePropertyValueForFile(value)).toBe(written);
    const { lines, properties } = parseServerPropertiesRobust(
      withProperties('', { motd: value, pvp: true }).trimStart(),
    );
    expect(lines).toHaveLength(2);
    expect(properties).toEqual({ motd: value.replace(/\r\n?/g, '\n'), pvp: true });
  });
});
