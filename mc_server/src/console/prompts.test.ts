/*
 * Checks the three ways in which prompts get answered. `PromptAnswerer` runs on a hand-set clock,
 * so its pause needs no waiting. `attachPromptAutoAnswer` gets a real shell child whose pipes cut
 * the text into pieces. `wordAskedFor` is a pure function and is checked with a table of outputs.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { attachPromptAutoAnswer, PromptAnswerer, wordAskedFor } from './prompts';

test('answers a burst of questions once', () => {
  let now = 1_000_000;
  const answerer = new PromptAnswerer(() => now);
  const sent: string[] = [];
  const offer = (at: number, line: string) => {
    now = 1_000_000 + at;
    answerer.offer(line, (command) => sent.push(command));
  };
  offer(0, 'Press any key to continue . . .');
  offer(3000, 'Press any key to continue . . .');
  // Both repeats fall within 7500 ms of the answer at 0 and are dropped, although this one asks
  // for a different command. At 8000 the pause is over, and it counts anew from there, so the next
  // answer is possible from 15500.
  offer(3500, 'Run the command /fml confirm or /fml cancel to proceed.');
  expect(sent).toEqual(['']);
  offer(8000, 'Run the command /fml confirm or /fml cancel to proceed.');
  offer(16_000, '[Server thread/INFO]: Done (1.2s)!');
  offer(16_000, 'Hit ANY KEY to continue');
  expect(sent).toEqual(['', 'fml confirm', '']);
  answerer.isContentComplete = false;
  offer(30_000, 'Run the command /fml confirm or /fml cancel to proceed.');
  expect(sent).toHaveLength(3);
});

test('continues a script that waits for a key', async () => {
  const script = `
    printf 'Press any '; sleep 0.05; printf 'key to continue . . . '; read -r answer
    printf 'Press a key to continue' >&2; read -r answer
    echo 'Press enter to continue...'; read -r answer; echo "went on"`;
  // Each `read` blocks until a line arrives, so an unrecognised prompt would keep "close" from
  // ever coming. The first prompt is split between two writes and matches only once both are
  // joined.
  const child = spawn('sh', ['-c', script]);
  attachPromptAutoAnswer(child);
  const output = text(child.stdout);
  expect((await once(child, 'close'))[0]).toBe(0);
  expect(await output).toContain('went on');
});

test.each([
  ['By typing TRUE you are indicating your agreement to the licence.\n', 'TRUE'],
  ["If you agree, then type 'I agree'\nAnswer: ", 'I agree'],
  ["Accept the licence? Type 'I agree': ", 'I agree'],
  ['Path: /srv/My server\nAre you sure you want to continue? (Yes/No): ', 'Yes'],
  ['Please answer yes or no.\r\n', 'yes'],
  ['The server is not installed. Install it now? [Y/n] ', 'Y'],
  ['Do you agree to the licence? (true/false)\n', 'true'],
  ['Reset the world? (y/n) ', undefined],
  ['The old world will be deleted.\nType yes to continue: ', undefined],
  ['Downloading yes-more-lamps.jar\n', undefined],
])('the answer to %j is %s', (output, word) => {
  expect(wordAskedFor(output)).toBe(word);
});
