import { expect, it } from 'vitest';
import { redactLog } from './redaction';

it.each([
  ['Steve[/203.0.113.9:51234] logged in', 'Steve[/[address]:51234] logged in'],
  [
    'Alex[/[2001:db8:0:0:0:0:0:1]:5000] left; 2001:db8::7 too.',
    'Alex[/[[address]]:5000] left; [address] too.',
  ],
  ['Banned IP 198.51.100.7: spam', 'Banned IP [address]: spam'],
  ['Starting on 0.0.0.0:25565 and 127.0.0.1 at [10:15:30]', undefined],
  ['Just Enough Items |jei |15.2.0.27 |DONE', undefined],
  ['\t- jei 15.2.0.27\n   |-- rei 12.0.684.1, jei-1.20.1-forge-15.2.0.27.jar, version 1.2.3.4', undefined],
  ["Mod 'Just Enough' (jei) 19.0.0.1 requires version 20.1.0.4 or later of x, range [19.0.0.1,)", undefined],
  ['**Web engine:** `15.6.75.113` | Web engine: 15.6.75.113', undefined],
  ['at Thread.run(java.base@17.0.1/Thread.java) std::abc TRANSFORMER/minecraft@1.20.1/net.x', undefined],
  ['sent to ana.lee+mc@mail.example.org.', 'sent to [e-mail].'],
  [
    '{"folder":"D:\\\\Users\\\\ana\\\\x"} /home/ben/server /Users/cleo',
    '{"folder":"D:\\\\Users\\\\[user]\\\\x"} /home/[user]/server /Users/[user]',
  ],
  ['USERNAME=ana\nPATH=x', 'USERNAME=[user]\nPATH=x'],
  ['--accessToken abc.def --version 1.20', '--accessToken [REDACTED] --version 1.20'],
  ['rcon.password=hunter2\nnext', 'rcon.password=[REDACTED]\nnext'],
])('redacts only personal data in: %s', async (log, redacted = log) => {
  expect(await redactLog(log)).toBe(redacted);
});

it('processes a long log in parts without splitting lines', async () => {
  const line = '[10:15:30] [Server thread/INFO]: Steve[/203.0.113.9:51234] logged in with entity id 12\n';
  const redacted = line.replace('203.0.113.9', '[address]');
  expect(await redactLog(line.repeat(10_000))).toBe(redacted.repeat(10_000));
});
