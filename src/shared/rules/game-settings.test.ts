/*
 * Checks the translation of setting values between old and current game versions, and the defaults
 * for choices that an edition lacks.
 */
import { expect, it } from 'vitest';
import { currentValueOf, gameModeOf, valueForGame, worldTypeOf } from './game-settings';

// The limit itself counts as new: 1.13.2 gets `1` for creative, but 1.14 gets the word. `motd`
// shows that a key without old words stays unchanged even if its value looks like one.
it.each([
  ['gamemode', 'creative', '1.13.2', '1'],
  ['gamemode', 'creative', '1.14', 'creative'],
  ['gamemode', '2', '1.12.2', '2'],
  ['difficulty', 'peaceful', '1.8.9', '0'],
  ['difficulty', 'hard', '26.1', 'hard'],
  ['difficulty', 'hard', undefined, 'hard'],
  ['level-type', 'large_biomes', '1.18.2', 'largeBiomes'],
  ['level-type', 'large_biomes', '1.19', 'large_biomes'],
  ['level-type', 'flat', '1.12.2', 'flat'],
  ['motd', 'hard', '1.12.2', 'hard'],
])('%s=%s is written for %s as %s', (key, value, version, written) => {
  expect(valueForGame(key, value, version)).toBe(written);
  // A translated value must also lead back to the current word.
  if (value !== written) expect(currentValueOf(key, written)).toBe(value);
  // `2` is the only input that is already an old word, so it alone changes to `adventure`.
  expect(currentValueOf(key, value)).toBe(value === '2' ? 'adventure' : value);
});

it.each([
  ['vanilla', 'amplified', 'amplified'],
  ['bedrock', 'amplified', 'default'],
  ['bedrock', 'legacy', 'legacy'],
  ['paper', 'legacy', 'default'],
  ['paper', undefined, 'default'],
] as const)('a new %s server with the world type %s has %s', (serverType, worldType, has) => {
  expect(worldTypeOf({ serverType, worldType })).toBe(has);
});

it.each([
  ['vanilla', 'spectator', 'spectator'],
  ['bedrock', 'spectator', 'survival'],
  ['bedrock', 'creative', 'creative'],
  ['bedrock', undefined, 'survival'],
] as const)('a new %s server with the game mode %s has %s', (serverType, gamemode, has) => {
  expect(gameModeOf({ serverType, gamemode })).toBe(has);
});
