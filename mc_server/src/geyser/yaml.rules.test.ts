/*
 * Checks that changeYaml touches only the lines of the setting in question, and that it falls back
 * to rewriting the document where no such lines exist.
 */
import { expect, test } from 'vitest';
import { changeYaml } from './yaml';

/**
 * Uneven spacing, blank lines and a four-space section are deliberate: a rewrite of the whole
 * document would normalise them and fail the comparison.
 */
const MINE = `# Mine
bedrock:
    address:   0.0.0.0    # everywhere
    port: 19132   # as always

    advertise-addresses:
      - 203.0.113.7
    motd1: "Geyser" # quoted
java:
  auth-type:   online


remote: {}   # nothing
empty:
list: [ 1,2 ]
`;

// The last two columns are a piece of MINE and its replacement, which together give the expected
// text. For "none" both are empty, as the value is already set.
test.each([
  ['a value', ['bedrock', 'port'], 19133, 'port: 19132 ', 'port: 19133 '],
  ['a text', ['bedrock', 'motd1'], 'a: b', '"Geyser"', '"a: b"'],
  ['a new one', ['bedrock', 'transport'], 'nethernet', '# quoted\n', '# quoted\n    transport: nethernet\n'],
  [
    'a new section',
    ['bedrock', 'signaling', 'mode'],
    'nxs',
    '# quoted\n',
    '# quoted\n    signaling:\n      mode: nxs\n',
  ],
  ['one in an empty section', ['empty', 'mode'], 'nxs', 'empty:\n', 'empty:\n  mode: nxs\n'],
  ['one in empty braces', ['remote', 'port'], 1, 'remote: {} ', 'remote:\n  port: 1 '],
  ['none', ['bedrock', 'address'], '0.0.0.0', '', ''],
  [
    'one that goes',
    ['bedrock', 'advertise-addresses'],
    undefined,
    '    advertise-addresses:\n      - 203.0.113.7\n',
    '',
  ],
])('changes %s and keeps the rest of the text', (_, path, value, before, after) => {
  const expected = MINE.replace(before, after);
  expect(changeYaml(MINE, [[path, value]])).toBe(expected);
  // The same edit must also keep Windows line ends, including those in inserted lines.
  const ofWindows = (text: string) => text.replaceAll('\n', '\r\n');
  expect(changeYaml(ofWindows(MINE), [[path, value]])).toBe(ofWindows(expected));
});

test('rewrites settings without lines of their own', () => {
  expect(changeYaml('bedrock: { port: 1 }', [[['bedrock', 'mode'], 'nxs']])).toBe(
    'bedrock: { port: 1, mode: nxs }\n',
  );
  expect(changeYaml('', [[['bedrock', 'port'], 1]])).toBe('bedrock:\n  port: 1\n');
});
