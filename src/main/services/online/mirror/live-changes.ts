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
import { readWhole } from './reading';
import { updateTableCache } from './state';
import {
  type Effect,
  type Holder,
  NO_SUBSCRIPTIONS,
  nextSubscriptions,
  type Subscription,
  type SubscriptionEvent,
} from './subscriptions';

/** What follows changes for no window but for the mirror itself. */
const HOST: Holder = {};

let subscriptions = NO_SUBSCRIPTIONS;
const channels = new Map<number, RealtimeChannel>();

const subscriptionOf = (channel: number): Subscription | undefined =>
  [...subscriptions.all.values()].find((subscription) => subscription.channel === channel);

function happen(event: SubscriptionEvent): void {
  const next = nextSubscriptions(subscriptions, event);
  subscriptions = next.subscriptions;
  for (const effect of next.effects) perform(effect);
}

function perform(effect: Effect): void {
  switch (effect.kind) {
    case 'open':
      open(effect.channel, effect.subscription).catch((error) => {
        happen({ kind: 'status', channel: effect.channel, status: 'CHANNEL_ERROR', error });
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

/** After a refusal longer and longer, up to some minutes: a wrong clock makes every token look too old. */
const RETRY = {
  initialDelayMs: 1000,
  maxDelayMs: 5 * 60_000,
  backoffStrategy: 'exponential',
} as const;

async function open(number: number, { table, filters, refusals }: Subscription): Promise<void> {
  if (refusals) await abortableSleep(computeDelayMs(refusals, RETRY));
  if (!subscriptionOf(number)) return;
  const client = await backendClient();
  await ensureFreshSupabaseAuth(refusals > 0);
  if (!client || !subscriptionOf(number)) return;
  // A name of its own for each: the client gives out a channel that is being closed when it is asked for the same name.
  const channel = client.channel(`${table}:${number}`);
  channels.set(number, channel);
  for (const filter of channelFilters(table, filters)) {
    const wanted = { event: '*', schema: 'public', table, ...(filter && { filter }) } as const;
    channel.on('postgres_changes', wanted, (change) => receive(number, change));
  }
  channel.subscribe((status, error) => {
    if (status !== 'SUBSCRIBED' && subscriptionOf(number)) void checkReach();
    happen({ kind: 'status', channel: number, status, ...(error && { error }) });
  });
}

async function close(number: number): Promise<void> {
  const channel = channels.get(number);
  if (!channel) return;
  channels.delete(number);
  const client = await backendClient();
  await client?.removeChannel(channel).catch(() => {});
}

/** Failed reads that wait for their next attempt, by subscription. */
const waiting = new Map<string, AbortController>();

/** What could not be read is read later, as long as somebody wants it. */
async function read({ id, table, filters, select }: Subscription, attempt = 1): Promise<void> {
  waiting.get(id)?.abort();
  waiting.delete(id);
  try {
    await readWhole(table, filters, select);
  } catch (error) {
    console.warn(`[supabaseRealtimeService] Rows of ${table} were not read:`, messageOf(error));
    void readAgain(id, attempt);
  }
}

async function readAgain(id: string, attempt: number): Promise<void> {
  const wait = new AbortController();
  waiting.set(id, wait);
  // Another read has taken over when this is aborted.
  await waitForBackend(computeDelayMs(attempt, RETRY), wait.signal).catch(() => {});
  const wanted = subscriptions.all.get(id);
  // One that rests is read when it goes on.
  if (!wait.signal.aborted && wanted?.channel !== undefined) await read(wanted, attempt + 1);
}

function receive(number: number, { eventType, new: row, old }: BackendChange): void {
  const subscription = subscriptionOf(number);
  if (!subscription) return;
  const { id: subscriptionId, table, holders } = subscription;
  const payload = {
    eventType,
    ...(row && { new: cleanRow(table, row) }),
    ...(old && { old: cleanRow(table, old) }),
  };
  updateTableCache(table, eventType, payload);
  if (table === 'properties') return; // whole settings files, which the host applies
  for (const holder of holders.keys()) {
    if (holder === HOST) continue;
    sendToWindow(holder as ShellWindow, IPC_CHANNELS.SUPABASE_REALTIME_UPDATE, { subscriptionId, payload });
  }
}

/** First reads that are under way. Whoever asks for the same meanwhile waits for them. */
const firstReads = new Map<string, Promise<void>>();

/**
 * Follows the changes of a table until `stopRealtimeSubscription` was called as often as this. Answers when the rows
 * have been read, if the options ask for that, or when that has failed: it goes on by itself then.
 */
export async function startRealtimeSubscription(
  request: RealtimeRequest,
  window?: ShellWindow,
): Promise<void> {
  const { subscriptionId, table, filters = [], options } = request;
  channelFilters(table, filters); // refuses what no channel could follow
  const before = subscriptions.all.get(subscriptionId);
  happen({ kind: 'start', request, holder: window ?? HOST });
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
  happen({ kind: 'stop', id, holder: window ?? HOST });

/** The page of this window is gone, and with it all that it followed. */
export const cleanupSubscriptionsForWindow = (window: ShellWindow): void =>
  happen({ kind: 'holderGone', holder: window });

const countLive = (): number =>
  [...subscriptions.all.values()].filter(({ channel }) => channel !== undefined).length;

/** Nobody looks: closes all channels but those that are needed all the same, and answers how many. */
export function suspendAllChannels(): number {
  const before = countLive();
  happen({ kind: 'suspend' });
  return before - countLive();
}

/** Opens them again, and reads what they have missed. */
export function resumeAllSuspendedSubscriptions(): number {
  const before = countLive();
  happen({ kind: 'resume' });
  return countLive() - before;
}

/** Ends what belonged to the account, and follows what everybody may see with the rights of whoever comes next. */
export const changeAccountOfSubscriptions = (): void => happen({ kind: 'accountChanged' });
