/*
 * Checks that only the server's own message about a stop turns the exit code 137 of a killed
 * script into 0.
 */
import { expect, test } from 'vitest';
import { ScriptWatch } from './script-watch';

const PREFIX = '[12:00:00] [Server thread/INFO]: ';

test.each([
  ['a stop', 'Stopping the server', 0],
  ['a player who writes about a stop', '<Mara> Stopping the server', 137],
  ['an operator who announces a stop', '[Mara] Stopping server in 5 minutes', 137],
])('after %s, a killed script ends the game with the right code', (_case, line, exitCode) => {
  const watch = new ScriptWatch('/nowhere');
  // Marks the game as started; before that, the script's own code is returned.
  watch.readLine(`${PREFIX}Starting minecraft server version 1.21`);
  watch.readLine(PREFIX + line);
  expect(watch.exitCodeOf(137, false)).toBe(exitCode);
});
