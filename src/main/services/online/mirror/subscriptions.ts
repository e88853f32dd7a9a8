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

const isSameRequest = (known: Subscription, { table, filters = [] }: RealtimeRequest): boolean =>
  known.table === table && JSON.stringify(known.filters) === JSON.stringify(filters);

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
  const open = (known: Subscription, error?: Error) => {
    const subscription = { ...close(known), channel: ++channels };
    next.set(known.id, subscription);
    effects.push({ kind: 'open', channel: channels, subscription });
    if (error || known.channel !== undefined) tell(subscription, 'pending', error);
  };
  const remove = (known: Subscription) => {
    close(known);
    next.delete(known.id);
    tell(known, 'removed');
  };
  const release = (known: Subscription, holder: Holder, times: number) => {
    const left = (known.holders.get(holder) ?? 0) - times;
    const holders = new Map(known.holders).set(holder, left);
    if (left <= 0) holders.delete(holder);
    if (holders.size) next.set(known.id, { ...known, holders });
    else remove(known);
  };

  switch (event.kind) {
    case 'start': {
      const { request, holder } = event;
      const { subscriptionId: id, table, filters = [], select, cacheKey, options = {} } = request;
      const known = all.get(id);
      if (known && isSameRequest(known, request)) {
        const holders = new Map(known.holders).set(holder, (known.holders.get(holder) ?? 0) + 1);
        const held = { ...known, holders };
        next.set(id, held);
        if (known.channel === undefined && canFollow(table, filters)) open(held);
        break;
      }
      if (known) remove(known);
      const isPossible = canFollow(table, filters);
      if (!isPossible && options.allowPending === false) break;
      const subscription: Subscription = {
        id,
        table,
        filters,
        ...(select && { select }),
        ...(cacheKey && { cacheKey }),
        options: { ...known?.options, ...options },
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
      const known = all.get(event.id);
      if (known?.holders.has(event.holder)) release(known, event.holder, 1);
      break;
    }
    case 'holderGone':
      for (const known of all.values()) {
        const times = known.holders.get(event.holder);
        if (times) release(known, event.holder, times);
      }
      break;
    case 'status': {
      // A closed channel may report its end after a new one has replaced it.
      const known = [...all.values()].find(({ channel }) => channel === event.channel);
      if (!known) break;
      if (event.status === 'SUBSCRIBED') {
        const live = { ...known, refusals: 0, wasLive: true };
        next.set(known.id, live);
        tell(live, 'active');
        if (needsRead(known)) effects.push({ kind: 'read', subscription: live });
      } else if (event.status === 'CLOSED' || isExpired(event.error)) {
        open({ ...known, refusals: known.refusals + 1 }, event.error);
      } else {
        tell(known, 'pending', event.error); // the client reconnects the channel itself
      }
      break;
    }
    case 'changesBegin': {
      const known = [...all.values()].find(({ channel }) => channel === event.channel);
      if (known && needsRead(known)) effects.push({ kind: 'read', subscription: known });
      break;
    }
    case 'suspend':
      for (const known of all.values()) {
        if (known.channel === undefined || known.options.isNeverSuspended) continue;
        next.set(known.id, close(known));
        tell(known, 'suspended');
      }
      break;
    case 'resume':
      for (const known of all.values()) {
        if (known.channel === undefined && canFollow(known.table, known.filters)) open(known);
      }
      break;
    case 'accountChanged':
      for (const known of all.values()) {
        if (!isPublic(known.table)) remove(known);
        else if (known.channel !== undefined) open({ ...known, refusals: 0 });
      }
      break;
  }
  return { subscriptions: { all: next, lastChannel: channels }, effects };
}
