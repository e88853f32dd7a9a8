/*
 * Runs redactLog on sample lines and compares the whole result, so a case fails both when personal
 * data stays and when harmless text changes. One table pairs input with expected output for
 * addresses, version numbers, e-mails, home folders and passwords. A second test checks that a log
 * longer than one part comes out the same as if each line were redacted alone.
 */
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
  ['Forwarded for 203.0.113.7,198.51.100.2', 'Forwarded for [address],[address]'],
  ['[203.0.113.7,198.51.100.2] (203.0.113.7,198.51.100.2)', '[[address],[address]] ([address],[address])'],
  [
    '|steve |203.0.113.7 | Steve-203.0.113.7 ip_203.0.113.7',
    '|steve |[address] | Steve-[address] ip_[address]',
  ],
  ['§7IP: §f203.0.113.7§r Steve{203.0.113.7}', '§7IP: §f[address]§r Steve{[address]}'],
  ['\t- Steve 203.0.113.7\n203.0.113.7 (banned)', '\t- Steve [address]\n[address] (banned)'],
  ['Just Enough Items |jei |15.2.0.27 |DONE', undefined],
  ['jei-15.2.0.27.jar   |Just Enough Items   |jei    |15.2.0.27     |DONE', undefined],
  ['| LCHIJA | cofhcore | 4.6.6.1 | CoFHCore-1.12.2-4.6.6.1-universal.jar | None |', undefined],
  ['\tUCHIJA\tFML{7.10.99.99} [Forge Mod Loader] (forge-1.7.10.jar)', undefined],
  ["Expected range: '[15.3.0.4,16.0.0.1)', Actual version: '15.2.0.27'", undefined],
  ['\t\tJust Enough Items 19.21.0.247 (jei)\n', undefined],
  ['§6jei§r §o15.3.0.4 or above§r\nCurrently, §6jei§r§7 is §o15.2.0.27', undefined],
  ['OpenJDK 64-Bit Server VM 17.0.8.1+1; Temurin-17.0.8.1+1; Bedrock 1.21.51.02', undefined],
  ['\t- jei 15.2.0.27\n   |-- rei 12.0.684.1, jei-1.20.1-forge-15.2.0.27.jar, version 1.2.3.4', undefined],
  ["Mod 'Just Enough' (jei) 19.0.0.1 requires version 20.1.0.4 or later of x, range [19.0.0.1,)", undefined],
  ['**Web engine:** `15.6.75.113` | Web engine: 15.6.75.113', undefined],
  ['at Thread.run(java.base@17.0.1/Thread.java) std::abc TRANSFORMER/minecraft@1.20.1/net.x', undefined],
  ['sent to ana.lee+mc@mail.example.org.', 'sent to [e-mail].'],
  [
    '{"folder":"D:\\\\Users\\\\ana\\\\x"} /home/ben/server /Users/cleo',
    '{"folder":"C:\\\\Users\\\\[user]\\\\x"} /home/[user]/server /Users/[user]',
  ],
  ['USERNAME=ana\nPATH=x', 'USERNAME=[user]\nPATH=x'],
  ['--accessToken abc.def --version 1.20', '--accessToken [REDACTED] --version 1.20'],
  ['rcon.password=hunter2\nnext', 'rcon.password=[REDACTED]\nnext'],
])('redacts only personal data in: %s', async (log, redacted = log) => {
  // An undefined in the second column triggers the default parameter, so the expected text is then
  // the input itself.
  expect(await redactLog(log)).toBe(redacted);
});

it('processes a long log in parts without splitting lines', async () => {
  // The line has 87 characters, so 10,000 of them make 870,000. Parts end at the first line end
  // after 128 × 1024 characters, here after 1,507 lines, which gives seven parts.
  const line = '[10:15:30] [Server thread/INFO]: Steve[/203.0.113.9:51234] logged in with entity id 12\n';
  const redacted = line.replace('203.0.113.9', '[address]');
  expect(await redactLog(line.repeat(10_000))).toBe(redacted.repeat(10_000));
});
