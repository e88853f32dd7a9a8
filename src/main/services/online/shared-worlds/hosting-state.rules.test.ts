/*
 * Runs chains of events through `nextState`, starting from `idle`, and checks which actions they
 * ask for and where they end. Each row gives a title, the events in order, the expected actions
 * and the final state. No upload or timer runs here, since the state machine is a pure lookup, so
 * late or unexpected answers can be tested just by placing them in the list.
 */
import { expect, it } from 'vitest';
import { type Action, type HostingEvent, type HostingState, nextState } from './hosting-state';

it.each<[what: string, events: readonly HostingEvent[], actions: readonly Action[], end: HostingState]>([
  [
    'a game with one upload while it runs',
    ['start', 'prepared', 'sent', 'stopped', 'sent', 'released'],
    ['upload', 'release'],
    'idle',
  ],
  [
    'no connection at the end',
    ['start', 'prepared', 'stopped', 'failed', 'sent'],
    ['upload', 'retry', 'release'],
    'finishing',
  ],
  ['a start that is refused', ['start', 'stopped', 'sent', 'released'], ['upload', 'release'], 'idle'],
  ['a restart', ['start', 'prepared', 'stopped', 'start', 'prepared'], ['upload'], 'hosting'],
  [
    'an upload that ends during the next game',
    ['start', 'prepared', 'stopped', 'start', 'sent', 'prepared', 'sent'],
    ['upload'],
    'hosting',
  ],
  [
    'another host',
    ['start', 'prepared', 'lost', 'stopped', 'lost', 'released'],
    ['stop game', 'upload', 'release'],
    'idle',
  ],
  ['another host during a start', ['start', 'lost', 'stopped'], ['stop game', 'upload'], 'finishing'],
  ['a role from before a crash', ['stopped', 'sent', 'released'], ['upload', 'release'], 'idle'],
  ['an upload by hand', ['sent', 'released'], ['release'], 'idle'],
  [
    'a start while the role is being released',
    ['sent', 'start', 'released', 'prepared'],
    ['release'],
    'hosting',
  ],
  ['an answer for a start that was cancelled', ['start', 'stopped', 'prepared'], ['upload'], 'finishing'],
])('goes through %s', (_, events, actions, end) => {
  let state: HostingState = 'idle';
  const done: Action[] = [];
  for (const event of events) {
    const [next, action] = nextState(state, event);
    state = next;
    // Plain transitions and ignored events both give no action. In the row with `sent` during the
    // next game, that event arrives in `preparing`, which has no entry for it, so `done` stays at
    // one `upload`.
    if (action) done.push(action);
  }
  expect([done, state]).toEqual([actions, end]);
});
