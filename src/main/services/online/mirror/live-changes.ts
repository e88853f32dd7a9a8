import type { RealtimeChannel } from '@supabase/supabase-js';
import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { computeDelayMs } from '#node/retry';
import type { BackendChange, RealtimeRequest } from '#shared/types/contract/online/data';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToWindow } from '../../../channels';
import type { ShellWindow } from '../../../shell';
import { sendToRenderer } from '../../app/broadcast';
import { backendClient, checkReach, ensureFreshSupabaseAuth, waitForBackend } from '../backend';
import { cleanRow } from './clean-rows';
import { channelFilters } from './queries';
import { readAllRows } from './reading';
import { updateTableCache } from './state';
import {
  type Effect,
  type Holder,
  NO_SUBSCRIPTIONS,
  nextSubscriptions,
  type Subscription,
  type SubscriptionEvent,
} from './subscriptions';

/** The holder of subscriptions that the mirror itself needs. */
const HOST: Holder = {};

let subscriptions = NO_SUBSCRIPTIONS;
const channels = new Map<number, RealtimeChannel>();

const subscriptionOf = (channel: number): Subscription | undefined =>
  [...subscriptions.all.values()].find((subscription) => subscription.channel === channel);

function dispatch(event: SubscriptionEvent): void {
  const next = nextSubscriptions(subscriptions, event);
  subscriptions = next.subscriptions;
  for (const effect of next.effects) perform(effect);
}

function perform(effect: Effect): void {
  switch (effect.kind) {
    case 'open':
      open(effect.channel, effect.subscription).catch((error) => {
        dispatch({ kind: 'status', channel: effect.channel, status: 'CHANNEL_ERROR', error });
      });
      break;
    case 'close':
      void close(effect.channel);
      break;
    case 'read':
      void read(effect.subscription);
      break;
    case 'tell':
      sendToRenderer(IPC_CHANNELS.SUPABASE_CHANNEL_STATE_UPDATE, effect.state);
  }
}

/** Growing pauses after refusals: with a wrong system clock, every token seems expired. */
const RETRY = {
  initialDelayMs: 1000,
  maxDelayMs: 5 * 60_000,
  backoffStrategy: 'exponential',
} as const;

/** A message of the backend about a channel itself. */
interface SystemMessage {
  readonly extension?: string;
  readonly status?: string;
}

async function open(channelNumber: number, { table, filters, refusals }: Subscription): Promise<void> {
  if (refusals) await abortableSleep(computeDelayMs(refusals, RETRY));
  if (!subscriptionOf(channelNumber)) return;
  const client = await backendClient();
  await ensureFreshSupabaseAuth(refusals > 0);
  if (!client || !subscriptionOf(channelNumber)) return;
  // Each channel needs a unique name, because for a known name the client returns the old channel, which may
  // be closing.
  const channel = client.channel(`${table}:${channelNumber}`);
  channels.set(channelNumber, channel);
  for (const filter of channelFilters(table, filters)) {
    const request = { event: '*', schema: 'public', table, ...(filter && { filter }) } as const;
    channel.on('postgres_changes', request, (change) => handleChange(channelNumber, change));
  }
  channel.on('system', {}, ({ extension, status }: SystemMessage) => {
    if (extension === 'postgres_changes' && status === 'ok')
      dispatch({ kind: 'changesBegin', channel: channelNumber });
  });
  channel.subscribe((status, error) => {
    if (status !== 'SUBSCRIBED' && subscriptionOf(channelNumber)) void checkReach();
    dispatch({ kind: 'status', channel: channelNumber, status, ...(error && { error }) });
  });
}

async function close(channelNumber: number): Promise<void> {
  const channel = channels.get(channelNumber);
  if (!channel) return;
  channels.delete(channelNumber);
  const client = await backendClient();
  await client?.removeChannel(channel).catch(() => {});
}

/** Failed reads that wait for a retry, by subscription. */
const waitingReads = new Map<string, AbortController>();

/** Reads the rows of a subscription, and retries later if that fails. */
async function read({ id, table, filters, select }: Subscription, attempt = 1): Promise<void> {
  waitingReads.get(id)?.abort();
  waitingReads.delete(id);
  try {
    await readAllRows(table, filters, select);
  } catch (error) {
    console.warn(`[supabaseRealtimeService] Could not read rows of ${table}:`, messageOf(error));
    void retryRead(id, attempt);
  }
}

async function retryRead(id: string, attempt: number): Promise<void> {
  const wait = new AbortController();
  waitingReads.set(id, wait);
  // Aborted when another read has started.
  await waitForBackend(computeDelayMs(attempt, RETRY), wait.signal).catch(() => {});
  const subscription = subscriptions.all.get(id);
  // A suspended subscription is read when it resumes.
  if (!wait.signal.aborted && subscription?.channel !== undefined) await read(subscription, attempt + 1);
}

function handleChange(
  channelNumber: number,
  { eventType, new: row, old, errors }: BackendChange & { readonly errors?: readonly string[] | null },
): void {
  const subscription = subscriptionOf(channelNumber);
  if (!subscription) return;
  if (errors?.length) {
    void read(subscription); // large values are missing in the change
    return;
  }
  const { id: subscriptionId, table, holders } = subscription;
  const payload = {
    eventType,
    ...(row && { new: cleanRow(table, row) }),
    ...(old && { old: cleanRow(table, old) }),
  };
  updateTableCache(table, eventType, payload);
  if (table === 'properties') return; // contains whole settings files, which only the host uses
  for (const holder of holders.keys()) {
    if (holder === HOST) continue;
    sendToWindow(holder as ShellWindow, IPC_CHANNELS.SUPABASE_REALTIME_UPDATE, { subscriptionId, payload });
  }
}

/** Initial reads in progress. Later callers for the same subscription wait for them. */
const firstReads = new Map<string, Promise<void>>();

/**
 * Follows the changes of a table. Each call must be matched by a call of `stopRealtimeSubscription`. With
 * `initialFetch`, resolves when the rows were read or the first attempt has failed; retries then continue
 * in the background.
 */
export async function startRealtimeSubscription(
  request: RealtimeRequest,
  window?: ShellWindow,
): Promise<void> {
  const { subscriptionId, table, filters = [], options } = request;
  channelFilters(table, filters); // throws for filters that no channel supports
  const before = subscriptions.all.get(subscriptionId);
  dispatch({ kind: 'start', request, holder: window ?? HOST });
  const now = subscriptions.all.get(subscriptionId);
  const isNew = now?.channel !== undefined && now.channel !== before?.channel;
  if (isNew && options?.initialFetch) {
    const reading = read(now).finally(() => {
      if (firstReads.get(subscriptionId) === reading) firstReads.delete(subscriptionId);
    });
    firstReads.set(subscriptionId, reading);
  }
  await firstReads.get(subscriptionId);
}

export const stopRealtimeSubscription = (id: string, window?: ShellWindow): void =>
  dispatch({ kind: 'stop', id, holder: window ?? HOST });

/**
 * Call when a window's page is gone: ends all its subscriptions. The others resume, because the next page does not know
 * that the user was away.
 */
export function cleanupSubscriptionsForWindow(window: ShellWindow): void {
  dispatch({ kind: 'holderGone', holder: window });
  resumeAllSuspendedSubscriptions();
}

const countLive = (): number =>
  [...subscriptions.all.values()].filter(({ channel }) => channel !== undefined).length;

/**
 * Call when the user is away: closes all channels except those that are always needed. Returns how many
 * were closed.
 */
export function suspendAllChannels(): number {
  const before = countLive();
  dispatch({ kind: 'suspend' });
  return before - countLive();
}

/** Opens the suspended channels again and reads missed changes. Returns how many were opened. */
export function resumeAllSuspendedSubscriptions(): number {
  const before = countLive();
  dispatch({ kind: 'resume' });
  return countLive() - before;
}

/** Ends the subscriptions to the account's tables, and reopens those to public tables for the next user. */
export const changeAccountOfSubscriptions = (): void => dispatch({ kind: 'accountChanged' });
