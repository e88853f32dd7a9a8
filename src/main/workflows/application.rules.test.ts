/*
 * Checks rules on the lists of steps that the workflows are made of. The first two tests only read
 * the steps' names, needs, limits and exceptions. The last one runs a single start step with a
 * host that has just the desktop function it uses, then hands a change of language to the listener
 * that the step registered.
 */
import { expect, it, vi } from 'vitest';
import type { Host } from '../lifecycle/host';
import { userPreferencesService } from '../services/app/preferences';
import type { Desktop } from '../shell';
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
])('every step runs after the steps that it needs: %s', (_workflow, steps) => {
  const names = steps.map(({ name }) => name);
  expect(new Set(names).size).toBe(names.length);
  for (const [index, { after = [] }] of steps.entries()) {
    // The slice holds only earlier names, so the first step can need nothing, and a misspelled
    // need fails too.
    expect(names.slice(0, index)).toEqual(expect.arrayContaining([...after]));
  }
});

it('every quit step has a time limit, and a system shutdown only saves worlds and releases the lock', () => {
  const [games, ...others] = quitSteps;
  expect(games?.name).toBe('end games and creations'); // its parts have their own limits
  expect(others.filter(({ limitMs }) => limitMs === undefined)).toEqual([]);
  // A step without skipFor also runs at a system shutdown, so it would show up here.
  expect(others.filter(({ skipFor }) => !skipFor?.includes('system')).map(({ name }) => name)).toEqual([
    'release instance lock',
  ]);
});

it("the reason for a delayed end of the session follows the user's language", async () => {
  const reasons = new Set<string>();
  const onPower: Desktop['onPower'] = (_listener, reason) => {
    reasons.add(reason);
    // Withdrawing a reason removes it from the set. A step that registers a new reason but keeps
    // the old one leaves two, and the last check fails.
    return () => reasons.delete(reason);
  };
  const onChange = vi.spyOn(userPreferencesService, 'onChange');
  const step = startSteps.find(({ name }) => name === 'listen for system shutdown');
  await step?.run({ desktop: { onPower } } as unknown as Host, new AbortController().signal);
  expect([...reasons]).toEqual([expect.stringMatching(/^Saving/)]);

  const before = userPreferencesService.getSnapshot();
  const now = { ...before, language: 'es' };
  vi.spyOn(userPreferencesService, 'getSnapshot').mockReturnValue(now);
  onChange.mock.lastCall?.[0]({ key: 'language', before, now });
  expect([...reasons]).toEqual([expect.stringMatching(/^Guardando/)]);
});
