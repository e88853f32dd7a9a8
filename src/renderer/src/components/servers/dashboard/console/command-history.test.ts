/*
 * Walks through the command history as the prompt does, feeding each returned position into the
 * next step, and checks how the history is capped.
 */
import { expect, it } from 'vitest';
import { AT_PROMPT, remember, stepThroughHistory } from './command-history';

it('goes back to the oldest command and forward to an empty prompt', () => {
  let position = AT_PROMPT;
  const shown = (
    ['newer', 'older', 'older', 'older', 'older', 'newer', 'newer', 'newer', 'newer'] as const
  ).map((direction) => {
    const next = stepThroughHistory(['list', 'save-all', 'say hi'], position, direction);
    // At either end without a further step the result is undefined, so the position must stay.
    position = next?.position ?? position;
    return next?.command;
  });
  expect(shown).toEqual([
    undefined,
    'say hi',
    'save-all',
    'list',
    'list',
    'save-all',
    'say hi',
    '',
    undefined,
  ]);
  expect(stepThroughHistory([], AT_PROMPT, 'older')).toBeUndefined();
});

it('remembers the last twenty commands, repeated ones too', () => {
  // Gives "say 0", "say 0", "say 1" up to a single "say 10": 21 entries, of which only the first
  // is dropped.
  const commands = Array.from({ length: 21 }, (_, place) => `say ${Math.floor(place / 2)}`);
  expect(commands.reduce(remember, [] as readonly string[])).toEqual(commands.slice(1));
});
