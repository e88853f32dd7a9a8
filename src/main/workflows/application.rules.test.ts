import { expect, it } from 'vitest';
import { pageSteps, serverSteps } from './fill-window';
import { launchGame } from './launch-game';
import { quitSteps } from './quit';
import { startSteps } from './start';

it.each([
  ['start of the application', startSteps],
  ['filling a window', pageSteps],
  ['servers at the start', serverSteps],
  ['quitting', quitSteps],
  ['launching the game', launchGame],
])('every step comes after those that it needs: %s', (_workflow, steps) => {
  const names = steps.map(({ name }) => name);
  expect(new Set(names).size).toBe(names.length);
  for (const [index, { after = [] }] of steps.entries()) {
    expect(names.slice(0, index)).toEqual(expect.arrayContaining([...after]));
  }
});

it('no step of quitting waits for ever, and only worlds and the lock count when the system ends', () => {
  const [games, ...others] = quitSteps;
  expect(games?.name).toBe('end games and creations'); // each of its own has a limit
  expect(others.filter(({ limitMs }) => limitMs === undefined)).toEqual([]);
  expect(others.filter(({ skipFor }) => !skipFor?.includes('system')).map(({ name }) => name)).toEqual([
    'release instance lock',
  ]);
});
