import type {
  BackendFilter,
  ChannelState,
  RealtimeRequest,
  SubscriptionOptions,
} from '#shared/types/contract/online/data';
import { isPublic } from './kinds';

/** The owner of a subscription: a window, or the host itself. */
export type Holder = object;

export interface Subscription {
  readonly id: string;
  readonly table: string;
  readonly filters: readonly BackendFilter[];
  readonly select?: readonly string[];
  readonly cacheKey?: string;
  readonly options: SubscriptionOptions;
  /** How often each holder has subscribed. The subscription ends when none is left. */
  readonly holders: ReadonlyMap<Holder, number>;
  /** The number of its channel. Undefined while it is suspended, or while a server id is missing. */
  readonly channel?: number;
  /** How often in a row the backend has closed or refused the channel. */
  readonly refusals: number;
  /** Whether an earlier channel worked, so that the next one must catch up on missed changes. */
  readonly wasLive: boolean;
}

export interface Subscriptions {
  readonly all: ReadonlyMap<string, Subscription>;
  readonly lastChannel: number;
}

export const NO_SUBSCRIPTIONS: Subscriptions = { all: new Map(), lastChannel: 0 };

export type SubscriptionEvent =
  | { readonly kind: 'start'; readonly request: RealtimeRequest; readonly holder: Holder }
  | { readonly kind: 'stop'; readonly id: string; readonly holder: Holder }
  | { readonly kind: 'holderGone'; readonly holder: Holder }
  | { readonly kind: 'status'; readonly channel: number; readonly status: string; readonly error?: Error }
  /** The backend sends changes only from now on, some seconds after it has reported the subscription. */
  | { readonly kind: 'changesBegin'; readonly channel: number }
  | { readonly kind: 'suspend' | 'resume' | 'accountChanged' };

export type Effect =
  | { readonly kind: 'open'; readonly channel: number; readonly subscription: Subscription }
  | { readonly kind: 'close'; readonly channel: number }
  | { readonly kind: 'read'; readonly subscription: Subscription }
  /** Sends the state to the window. */
  | { readonly kind: 'tell'; readonly state: ChannelState };

/** The member list can be followed only for one server or one user. */
const canFollow = (table: string, filters: readonly BackendFilter[]): boolean =>
  table !== 'multihost_server_users' ||
  filters.length === 0 ||
  filters.some(({ column, value }) => (column === 'server_id' || column === 'user_id') && Boolean(value));

const isSameRequest = (subscription: Subscription, { table, filters = [] }: RealtimeRequest): boolean =>
  subscription.table === table && JSON.stringify(subscription.filters) === JSON.stringify(filters);

/** The backend rejects the token as expired, so a new one is needed. */
const isExpired = (error: Error | undefined): boolean =>
  /InvalidJWTToken|expired/i.test(error?.message ?? '');

/** Whether rows must be read once the channel works, to catch up on missed changes. */
const needsRead = ({ options, wasLive }: Subscription): boolean =>
  options.postSubscribeFetch !== false || (wasLive && options.initialFetch === true);

/** Returns the subscriptions after an event, and the actions to perform, in order. */
export function nextSubscriptions(
  { all, lastChannel }: Subscriptions,
  event: SubscriptionEvent,
): { readonly subscriptions: Subscriptions; readonly effects: readonly Effect[] } {
  const next = new Map(all);
  const effects: Effect[] = [];
  let channels = lastChannel;

  const tell = (
    { id, table, filters, cacheKey }: Subscription,
    status: ChannelState['status'],
    error?: Error,
  ) => {
    const { message, name } = error ?? {};
    const state = { subscriptionId: id, status, table, filters, ...(cacheKey && { cacheKey }) };
    effects.push({
      kind: 'tell',
      state: { ...state, ...(message !== undefined && name && { error: { message, name } }) },
    });
  };
  const close = ({ channel, ...others }: Subscription): Subscription => {
    if (channel !== undefined) effects.push({ kind: 'close', channel });
    return others;
  };
  const open = (previous: Subscription, error?: Error) => {
    const subscription = { ...close(previous), channel: ++channels };
    next.set(previous.id, subscription);
    effects.push({ kind: 'open', channel: channels, subscription });
    if (error || previous.channel !== undefined) tell(subscription, 'pending', error);
  };
  const remove = (subscription: Subscription) => {
    close(subscription);
    next.delete(subscription.id);
    tell(subscription, 'removed');
  };
  const release = (subscription: Subscription, holder: Holder, times: number) => {
    const left = (subscription.holders.get(holder) ?? 0) - times;
    const holders = new Map(subscription.holders).set(holder, left);
    if (left <= 0) holders.delete(holder);
    if (holders.size) next.set(subscription.id, { ...subscription, holders });
    else remove(subscription);
  };

  switch (event.kind) {
    case 'start': {
      const { request, holder } = event;
      const { subscriptionId: id, table, filters = [], select, cacheKey, options = {} } = request;
      const existing = all.get(id);
      if (existing && isSameRequest(existing, request)) {
        const holders = new Map(existing.holders).set(holder, (existing.holders.get(holder) ?? 0) + 1);
        const held = { ...existing, holders };
        next.set(id, held);
        if (existing.channel === undefined && canFollow(table, filters)) open(held);
        break;
      }
      if (existing) remove(existing);
      const isPossible = canFollow(table, filters);
      if (!isPossible && options.allowPending === false) break;
      const subscription: Subscription = {
        id,
        table,
        filters,
        ...(select && { select }),
        ...(cacheKey && { cacheKey }),
        options: { ...existing?.options, ...options },
        holders: new Map([[holder, 1]]),
        refusals: 0,
        wasLive: false,
      };
      next.set(id, subscription);
      if (isPossible) open(subscription);
      else tell(subscription, 'pending');
      break;
    }
    case 'stop': {
      const subscription = all.get(event.id);
      if (subscription?.holders.has(event.holder)) release(subscription, event.holder, 1);
      break;
    }
    case 'holderGone':
      for (const subscription of all.values()) {
        const times = subscription.holders.get(event.holder);
        if (times) release(subscription, event.holder, times);
      }
      break;
    case 'status': {
      // A closed channel may report its end after a new one has replaced it.
      const subscription = [...all.values()].find(({ channel }) => channel === event.channel);
      if (!subscription) break;
      if (event.status === 'SUBSCRIBED') {
        const live = { ...subscription, refusals: 0, wasLive: true };
        next.set(subscription.id, live);
        tell(live, 'active');
        if (needsRead(subscription)) effects.push({ kind: 'read', subscription: live });
      } else if (event.status === 'CLOSED' || isExpired(event.error)) {
        open({ ...subscription, refusals: subscription.refusals + 1 }, event.error);
      } else {
        tell(subscription, 'pending', event.error); // the client reconnects the channel itself
      }
      break;
    }
    case 'changesBegin': {
      const subscription = [...all.values()].find(({ channel }) => channel === event.channel);
      if (subscription && needsRead(subscription)) effects.push({ kind: 'read', subscription });
      break;
    }
    case 'suspend':
      for (const subscription of all.values()) {
        if (subscription.channel === undefined || subscription.options.isNeverSuspended) continue;
        next.set(subscription.id, close(subscription));
        tell(subscription, 'suspended');
      }
      break;
    case 'resume':
      for (const subscription of all.values()) {
        if (subscription.channel === undefined && canFollow(subscription.table, subscription.filters))
          open(subscription);
      }
      break;
    case 'accountChanged':
      for (const subscription of all.values()) {
        if (!isPublic(subscription.table)) remove(subscription);
        else if (subscription.channel !== undefined) open({ ...subscription, refusals: 0 });
      }
      break;
  }
  return { subscriptions: { all: next, lastChannel: channels }, effects };
}
