/*
 * Checks that private data leaves no trace in texts, stacks and failure details before they are
 * stored or sent. Each test passes a made-up home folder, so the results do not depend on the
 * machine. Texts that only resemble secrets are part of the rules too: they must come back
 * unchanged.
 */
import { expect, it } from 'vitest';
import { redactDetails, redactStack, redactText } from '.';

const HOME = '/home/ana';

// Each pair is an input and its exact result. The home folder becomes "~", whereas a Windows user
// name becomes "[user]" although HOME is a Linux path. "monkey", "authors" and "no bearer token
// given" guard against matching a secret's name inside ordinary words.
it.each([
  ['open /home/ana/VezorIvarive/eula.txt', 'open ~/VezorIvarive/eula.txt'],
  ['at D:\\users\\Ana Lee\\app\\main.js', 'at C:\\Users\\[user]\\app\\main.js'],
  [
    'C:\\Users\\Ana Lee\n[12:00:02] [Server thread/INFO]: Done',
    'C:\\Users\\[user]\n[12:00:02] [Server thread/INFO]: Done',
  ],
  ['{"dir":"C:\\\\Users\\\\Ana Lee\\\\AppData"}', '{"dir":"C:\\\\Users\\\\[user]\\\\AppData"}'],
  ['at file:///C:/Users/ana/app/main.js:1:2', 'at file:///C:/Users/[user]/app/main.js:1:2'],
  ['get /x?access_token=abc, failed', 'get /x?access_token=[REDACTED], failed'],
  ['Password: hunter2 refused', 'Password=[REDACTED] refused'],
  ['secret="two words" refused', 'secret=[REDACTED] refused'],
  ['secret_key = "two words" refused', 'secret_key=[REDACTED] refused'],
  ["{ 'x-auth-token': 'abc', port: 1 }", "{ 'x-auth-token'=[REDACTED], port: 1 }"],
  ['get /x?apikey=abc', 'get /x?apikey=[REDACTED]'],
  ['{"apiKey":"abc"}', '{"apiKey":"[REDACTED]"}'],
  ['the monkey: brown', 'the monkey: brown'],
  ['Authorization: Bearer abc.def-1', 'Authorization: Bearer [REDACTED]'],
  ['auth: Bearer abc', 'auth=[REDACTED] [REDACTED]'],
  ['no bearer token given', 'no bearer token given'],
  ['{"access_token":"a,\\"b","x":1}', '{"access_token":"[REDACTED]","x":1}'],
  ['"{\\"refreshToken\\": \\"abc\\",\\"x\\":1}"', '"{\\"refreshToken\\": \\"[REDACTED]\\",\\"x\\":1}"'],
  ['the authors kept their tokens', 'the authors kept their tokens'],
])('redacts %s', (text, redacted) => {
  expect(redactText(text, HOME)).toBe(redacted);
});

// Absolute paths on Linux start with the root folder, so shortening it to "~" would damage paths
// such as /srv/x.
it('does not change a text when the home folder is the root folder', () => {
  expect(redactText('open /srv/x', '/')).toBe('open /srv/x');
});

it('keeps the first ten lines of a stack', () => {
  const lines = Array.from({ length: 15 }, (_, number) => `line ${number}`);
  expect(redactStack(lines.slice(0, 10).join('\n'), HOME)).toBe(lines.slice(0, 10).join('\n'));
  expect(redactStack(lines.join('\n'), HOME)).toBe(
    `${lines.slice(0, 10).join('\n')}\n  ... (+5 frames truncated)`,
  );
});

it('redacts the details of a failure at every depth', () => {
  const details = {
    serverId: 'server-1',
    folders: [{ path: '/home/ana/a' }],
    connection: { token: 'abc', port: 25565 },
    error: new Error('open /home/ana/b'),
    size: 12n,
    self: {},
  };
  // JSON.stringify alone would throw on this cycle and on the bigint in `size`.
  details.self = details;
  expect(redactDetails(details, HOME)).toEqual({
    serverId: 'server-1',
    folders: [{ path: '~/a' }],
    connection: { token: '[REDACTED]', port: 25565 },
    error: 'open ~/b',
    size: '12',
    self: '[Circular]',
  });
});
