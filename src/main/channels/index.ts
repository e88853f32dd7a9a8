import { messageOf } from '#node/errors';
import { knownFailureOf, type refusalOf, toPlainResult } from '#node/failure';
import type { FromPage } from '#shared/types/core/bridge-protocol';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type {
  EventChannel,
  EventContract,
  MessageChannel,
  MessageContract,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from '#shared/types/core/ipc-contract';
import type { ShellWindow } from '../shell';

/** The window that sent a request or a message. */
export interface ChannelEvent {
  readonly window: ShellWindow;
}

type Handler = (event: ChannelEvent, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();
const listeners = new Map<string, Set<Handler>>();

/** Registers the handler that answers a request of the window. A second handler for a channel replaces the first. */
export function handle<Channel extends RequestChannel>(
  channel: Channel,
  handler: (
    event: ChannelEvent,
    ...args: RequestArgs<Channel>
  ) => RequestAnswer<Channel> | Promise<RequestAnswer<Channel>>,
): void {
  handlers.set(channel, handler as Handler);
}

/** The requests whose answer can be a refusal without further data. */
type PlainChannel = {
  [Channel in RequestChannel]: RequestAnswer<Channel> extends { readonly success: boolean }
    ? ReturnType<typeof refusalOf> extends RequestAnswer<Channel>
      ? Channel
      : never
    : never;
}[RequestChannel];

/** The fields of an answer besides `success`. */
type DataOf<Answer> = Answer extends { readonly success: false } ? never : Omit<Answer, 'success'>;
type PlainWork<Data> = Data | Promise<Data> | (object extends Data ? Promise<void> : never);

/**
 * Registers a handler whose result is sent as `success: true`; an error that it throws becomes the
 * refusal's reason.
 */
export const handlePlain = <Channel extends PlainChannel>(
  channel: Channel,
  work: (event: ChannelEvent, ...args: RequestArgs<Channel>) => PlainWork<DataOf<RequestAnswer<Channel>>>,
): void =>
  handle(
    channel,
    (event, ...args) =>
      toPlainResult(() => work(event, ...args) as object) as Promise<RequestAnswer<Channel>>,
  );

/** Listens to a message of the window. The returned function removes the listener. */
export function listen<Channel extends MessageChannel>(
  channel: Channel,
  listener: (event: ChannelEvent, ...args: MessageContract[Channel]) => void,
): () => void {
  const channelListeners = listeners.get(channel) ?? new Set();
  listeners.set(channel, channelListeners);
  channelListeners.add(listener as Handler);
  return () => channelListeners.delete(listener as Handler);
}

/** Events that carry the complete current state, and are sent again after each change. */
const STATE_CHANNELS: ReadonlySet<EventChannel> = new Set([IPC_CHANNELS.SUPABASE_CACHE_UPDATED]);

/** Sends an event to one window. Never throws: an event for a closed window is dropped. */
export function sendToWindow<Channel extends EventChannel>(
  window: ShellWindow | undefined,
  channel: Channel,
  ...args: EventContract[Channel]
): void {
  if (!window || window.destroyed) return;
  window.post({ kind: 'event', channel, args, ...(STATE_CHANNELS.has(channel) && { isState: true }) });
}

/** Handles every request and message of a page; the shell calls this function. */
export async function receiveFromPage(window: ShellWindow, message: FromPage): Promise<void> {
  const event: ChannelEvent = { window };
  if (message.kind === 'message') {
    for (const listener of listeners.get(message.channel) ?? []) {
      try {
        await listener(event, ...message.args);
      } catch (error) {
        console.error(`[Channels] A listener of "${message.channel}" failed:`, error);
      }
    }
    return;
  }
  const handler = handlers.get(message.channel);
  try {
    if (!handler) throw new Error(`No handler registered for '${message.channel}'`);
    const value = await handler(event, ...message.args);
    window.post({ kind: 'answer', id: message.id, value });
  } catch (error) {
    window.post({
      kind: 'refusal',
      id: message.id,
      message: messageOf(error),
      failure: knownFailureOf(error),
    });
  }
}
