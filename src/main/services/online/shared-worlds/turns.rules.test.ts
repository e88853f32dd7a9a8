/*
 * Tests the turn rules with two tables of cases, without files, network or timers. The first table
 * plays a series of events through `nextTurn`, hands each returned turn to the next call, and
 * compares the collected deeds and the last turn. The second gives one arrival to both `needOf`
 * and `relationOf`.
 */
import { expect, it } from 'vitest';
import { type Arrival, type Deed, needOf, nextTurn, relationOf, type Turn, type TurnEvent } from './turns';

// Deeds are compared as one list in order, so a row does not show which event caused which deed.
it.each<[what: string, events: readonly TurnEvent[], deeds: readonly Deed[], end: Turn]>([
  ['an evening', ['enter', 'arrived', 'sent', 'left', 'sent', 'released'], ['upload', 'release'], 'away'],
  [
    'no connection at the end',
    ['enter', 'arrived', 'left', 'failed', 'sent'],
    ['upload', 'retry', 'release'],
    'leaving',
  ],
  ['a start that is refused', ['enter', 'left', 'sent', 'released'], ['upload', 'release'], 'away'],
  ['a restart', ['enter', 'arrived', 'left', 'enter', 'arrived'], ['upload'], 'hosting'],
  [
    'an upload that ends in the next evening',
    ['enter', 'arrived', 'left', 'enter', 'sent', 'arrived', 'sent'],
    ['upload'],
    'hosting',
  ],
  [
    'another host',
    ['enter', 'arrived', 'lost', 'left', 'lost', 'released'],
    ['stop game', 'upload', 'release'],
    'away',
  ],
  ['another host during a start', ['enter', 'lost', 'left'], ['stop game', 'upload'], 'leaving'],
  ['a role from before a crash', ['left', 'sent', 'released'], ['upload', 'release'], 'away'],
  ['an upload by hand', ['sent', 'released'], ['release'], 'away'],
  ['a start while the role goes back', ['sent', 'enter', 'released', 'arrived'], ['release'], 'hosting'],
  ['an answer for a start that was cancelled', ['enter', 'left', 'arrived'], ['upload'], 'leaving'],
])('goes through %s', (_, events, deeds, end) => {
  // Every row starts here, so 'a role from before a crash' begins with 'left' and has no 'enter'
  // before it.
  let turn: Turn = 'away';
  const done: Deed[] = [];
  for (const event of events) {
    const [next, deed] = nextTurn(turn, event);
    turn = next;
    // Events without a deed leave no trace: the six events of 'an evening' give only two entries.
    if (deed) done.push(deed);
  }
  expect([done, turn]).toEqual([deeds, end]);
});

// Need and relation can differ: with cloud 5, own 5 and the choice 'cloud', the need is 'fetch'
// although the relation is 'synced'.
it.each<[Arrival, ReturnType<typeof needOf>, ReturnType<typeof relationOf>]>([
  [{ isOwner: true }, 'nothing', 'no_cloud_upload'],
  [{ isOwner: false }, 'wait', 'no_cloud_upload'],
  [{ cloud: 5, own: 5, isOwner: false }, 'nothing', 'synced'],
  [{ cloud: 5, own: 5, isOwner: false, isReplaced: true }, 'ask', 'synced'],
  [{ cloud: 5, own: 4, isOwner: false, isReplaced: true }, 'ask', 'cloud_ahead'],
  [{ cloud: 5, own: 5, isOwner: false, choice: 'local' }, 'keep own', 'synced'],
  [{ cloud: 5, own: 5, isOwner: false, choice: 'cloud' }, 'fetch', 'synced'],
  [{ cloud: 5, isOwner: true }, 'fetch', 'cloud_ahead'],
  [{ cloud: 5, own: 4, isOwner: true }, 'fetch', 'cloud_ahead'],
  [{ cloud: 5, own: 6, isOwner: true }, 'fetch', 'cloud_ahead'],
  [{ cloud: 5, own: 4, isOwner: true, choice: 'local' }, 'keep own', 'cloud_ahead'],
])('compares %j: %s', (arrival, need, relation) => {
  expect([needOf(arrival), relationOf(arrival)]).toEqual([need, relation]);
});
