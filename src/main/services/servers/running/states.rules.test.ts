/*
 * Checks the transition table and the limit on crash restarts as pure functions, with no game or
 * clock. Event strings run through `nextState` from `offline`, and crash times are passed in as
 * seconds.
 */
import { expect, it } from 'vitest';
import { admitCrashRestart, nextState, type ServerEvent, type ServerState } from './states';

/** The state after these events; events that do not apply are ignored. */
const after = (events: string) =>
  events
    .split(' ')
    .reduce<ServerState>((state, event) => nextState(state, event as ServerEvent) ?? state, 'offline');

const UP = 'start launched ready';

// In `ended start crashed`, the start during cleanup turns ending into restarting, so the crash
// leads straight to preparing, not recovering.
it.each([
  [UP, 'online'],
  [`${UP} start`, 'online'],
  ['start start launched start', 'starting'],
  ['start stop launched ready', 'ending'],
  ['start ended cleaned', 'offline'],
  [`${UP} stop ended cleaned`, 'offline'],
  [`${UP} stop start`, 'restarting'],
  [`${UP} stop start cleaned`, 'preparing'],
  [`${UP} stop start stop cleaned`, 'offline'],
  [`${UP} ended crashed`, 'recovering'],
  [`${UP} ended crashed start`, 'preparing'],
  [`${UP} ended crashed stop`, 'offline'],
  [`${UP} ended start crashed`, 'preparing'],
  ['found start cleaned', 'preparing'],
  ['start found', 'preparing'],
  ['stop cleaned', 'offline'],
])('the events "%s" lead to the state %s', (events, state) => {
  expect(after(events)).toBe(state);
});

it('allows five automatic restarts in two minutes', () => {
  let restarts: readonly number[] = [];
  const crash = (second: number) => {
    const admitted = admitCrashRestart(restarts, second * 1000);
    // A refused crash is not added to the list, so it does not delay later restarts.
    restarts = admitted ?? restarts;
    return admitted !== undefined;
  };
  expect([0, 20, 40, 60, 80, 100, 119].map(crash)).toEqual([true, true, true, true, true, false, false]);
  // At 121 s the restart at 0 s has left the window and four remain; at 122 s those from 20 s to
  // 121 s make five again.
  expect([121, 122].map(crash)).toEqual([true, false]);
});
