/*
 * Feeds scripted events to `nextSubscriptions` and compares the effects of each step with a line
 * of text. Each case begins with `NO_SUBSCRIPTIONS` and passes the state returned by one step on
 * to the next, so an expected text depends on the steps before it. No channel is really opened:
 * the numbers are those that the function assigns, counting from 1 in each case.
 */
import { expect, it } from 'vitest';
import type { RealtimeRequest } from '#shared/types/contract/online/data';
import { type Effect, NO_SUBSCRIPTIONS, nextSubscriptions, type SubscriptionEvent } from './subscriptions';

/**
 * Holders are keys of a map and compared by identity, so two empty objects count as two holders.
 */
const [host, window] = [{}, {}];
/**
 * Without options, `postSubscribeFetch` is not false, so a read follows each time the channel
 * becomes active.
 */
const friends: RealtimeRequest = { subscriptionId: 'friends', table: 'friends' };
const cove: RealtimeRequest = {
  subscriptionId: 'cove',
  table: 'servers',
  filters: [{ column: 'id', operator: 'eq', value: 'cove' }],
};
/**
 * The id is the same for every server, so a start with another server replaces the earlier
 * subscription. An empty server id cannot be followed and uses up no channel number, which is why
 * `members('')` and then `members('cove')` gives "open 1".
 */
const members = (serverId: string, options = {}): RealtimeRequest => ({
  subscriptionId: 'members',
  table: 'multihost_server_users',
  filters: [{ column: 'server_id', operator: 'eq', value: serverId }],
  options,
});

const start = (request = friends, holder = host): SubscriptionEvent => ({ kind: 'start', request, holder });
const stop = (holder = host, id = 'friends'): SubscriptionEvent => ({ kind: 'stop', id, holder });
/**
 * Without a message the event has no error, so the status alone decides between a new channel and
 * waiting.
 */
const status = (channel: number, status: string, message?: string): SubscriptionEvent => ({
  kind: 'status',
  channel,
  status,
  ...(message && { error: new Error(message) }),
});
const joined = (channel: number) => status(channel, 'SUBSCRIBED');

/**
 * Filters, options and holders do not appear in the text, so a case shows them only through their
 * influence on later effects.
 */
function worded(effect: Effect): string {
  if (effect.kind === 'tell') {
    const { subscriptionId, status, error } = effect.state;
    return `${subscriptionId} ${status}${error ? `: ${error.message}` : ''}`;
  }
  if (effect.kind === 'read') return `read ${effect.subscription.table}`;
  if (effect.kind === 'close') return `close ${effect.channel}`;
  // Only "open" is left here. Zero refusals are omitted: "open 1" at first, "open 2 after 1" once
  // channel 1 was refused.
  const { refusals } = effect.subscription;
  return `open ${effect.channel}${refusals ? ` after ${refusals}` : ''}`;
}

// An empty text means that the step has no effects. Numbers of closed channels are not used again,
// so a late status for channel 1 finds no subscription once channel 2 has replaced it. Refusals
// count up to "after 2" and return to 0 when channel 3 is joined, so its closing gives "after 1"
// again.
it.each<[what: string, ...steps: (readonly [SubscriptionEvent, string])[]]>([
  [
    'stays until the last holder unsubscribes, and reads rows from before its channel worked',
    [start(), 'open 1'],
    [joined(1), 'friends active, read friends'],
    [start(friends, window), ''],
    [start(friends, window), ''],
    [stop(window), ''],
    [stop(), ''],
    [stop(), ''], // the host is no longer a holder
    [stop(window), 'close 1, friends removed'],
  ],
  [
    'reads rows again when the backend begins to send changes',
    [start({ ...friends, options: { initialFetch: true, postSubscribeFetch: false } }), 'open 1'],
    [joined(1), 'friends active'],
    [{ kind: 'changesBegin', channel: 1 }, 'read friends'],
    [stop(), 'close 1, friends removed'],
    [{ kind: 'changesBegin', channel: 1 }, ''],
  ],
  [
    'ends with the page that was its only holder',
    [start(), 'open 1'],
    [start(friends, window), ''],
    [start(cove, window), 'open 2'],
    [start(cove, window), ''],
    [{ kind: 'holderGone', holder: window }, 'close 2, cove removed'],
  ],
  [
    'ignores events of a closed channel',
    [start(), 'open 1'],
    [stop(), 'close 1, friends removed'],
    [start(), 'open 2'],
    [status(1, 'CLOSED'), ''],
    [joined(2), 'friends active, read friends'],
    [{ kind: 'suspend' }, 'close 2, friends suspended'],
    [status(2, 'CLOSED'), ''],
    [{ kind: 'resume' }, 'open 3'],
  ],
  [
    'is suspended while the user is away, unless it is always needed',
    [start(), 'open 1'],
    [start({ ...cove, options: { isNeverSuspended: true } }), 'open 2'],
    [{ kind: 'suspend' }, 'close 1, friends suspended'],
    [{ kind: 'resume' }, 'open 3'],
  ],
  [
    'opens a new channel with a new token after a refusal, with growing pauses that are reset after a success',
    [start(), 'open 1'],
    [
      status(1, 'CHANNEL_ERROR', 'InvalidJWTToken: Token has expired'),
      'close 1, open 2 after 1, friends pending: InvalidJWTToken: Token has expired',
    ],
    [status(1, 'CLOSED'), ''],
    [status(2, 'CHANNEL_ERROR', 'Token Expired'), 'close 2, open 3 after 2, friends pending: Token Expired'],
    [joined(3), 'friends active, read friends'],
    [status(3, 'CLOSED'), 'close 3, open 4 after 1, friends pending'],
  ],
  [
    'lets a disconnected channel reconnect itself, and then reads missed changes',
    [start({ ...friends, options: { initialFetch: true, postSubscribeFetch: false } }), 'open 1'],
    [joined(1), 'friends active'],
    [status(1, 'CHANNEL_ERROR', 'socket closed'), 'friends pending: socket closed'],
    [status(1, 'TIMED_OUT'), 'friends pending'],
    [joined(1), 'friends active, read friends'],
  ],
  [
    'starts again with other filters',
    [start(cove), 'open 1'],
    [start({ ...cove, filters: [] }, window), 'close 1, cove removed, open 2'],
    [stop(host, 'cove'), ''],
    [stop(window, 'cove'), 'close 2, cove removed'],
  ],
  [
    'follows members only for a given server or user',
    [start(members('', { allowPending: false })), ''],
    [start(members('')), 'members pending'],
    [{ kind: 'resume' }, ''],
    [start(members('cove')), 'members removed, open 1'],
  ],
  [
    'ends with the account, except for public tables',
    [start(), 'open 1'],
    [start(cove, window), 'open 2'],
    [{ kind: 'accountChanged' }, 'close 1, friends removed, close 2, open 3, cove pending'],
    [stop(window, 'cove'), 'close 3, cove removed'],
  ],
])('a subscription %s', (_what, ...steps) => {
  let subscriptions = NO_SUBSCRIPTIONS;
  // The steps must run in order, as each one replaces the state that the next one reads.
  const seen = steps.map(([event]) => {
    const next = nextSubscriptions(subscriptions, event);
    subscriptions = next.subscriptions;
    return next.effects.map(worded).join(', ');
  });
  // Comparing all steps at once makes a failure show the whole sequence.
  expect(seen).toEqual(steps.map(([, effects]) => effects));
});
