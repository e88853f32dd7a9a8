import { messageOf } from '#node/errors';
import { FailureError, plainAnswer, type refusalOf } from '#node/failure';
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

/** Where a request or a message came from. */
export interface ChannelEvent {
  readonly window: ShellWindow;
}

type Handler = (event: ChannelEvent, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();
const listeners = new Map<string, Set<Handler>>();

/** Answers a request of the window. A channel has one handler; a later one takes its place. */
export function handle<Channel extends RequestChannel>(
  channel: Channel,
  handler: (
    event: ChannelEvent,
    ...args: RequestArgs<Channel>
  ) => RequestAnswer<Channel> | Promise<RequestAnswer<Channel>>,
): void {
  handlers.set(channel, handler as Handler);
}

/** The requests whose answer may be a plain refusal. */
type PlainChannel = {
  [Channel in RequestChannel]: RequestAnswer<Channel> extends { readonly success: boolean }
    ? ReturnType<typeof refusalOf> extends RequestAnswer<Channel>
      ? Channel
      : never
    : never;
}[RequestChannel];

/** What an answer tells beside its success. */
type DataOf<Answer> = Answer extends { readonly success: false } ? never : Omit<Answer, 'success'>;
type PlainWork<Data> = Data | Promise<Data> | (object extends Data ? Promise<void> : never);

/** Answers a request plainly: what the work throws becomes the reason of the refusal. */
export const handlePlain = <Channel extends PlainChannel>(
  channel: Channel,
  work: (event: ChannelEvent, ...args: RequestArgs<Channel>) => PlainWork<DataOf<RequestAnswer<Channel>>>,
): void =>
  handle(
    channel,
    (event, ...args) => plainAnswer(() => work(event, ...args) as object) as Promise<RequestAnswer<Channel>>,
  );

/** Hears a message of the window. The returned function ends this subscription. */
export function listen<Channel extends MessageChannel>(
  channel: Channel,
  listener: (event: ChannelEvent, ...args: MessageContract[Channel]) => void,
): () => void {
  const ofChannel = listeners.get(channel) ?? new Set();
  listeners.set(channel, ofChannel);
  ofChannel.add(listener as Handler);
  return () => ofChannel.delete(listener as Handler);
}

/** They carry all that the host knows of something, again after each change of it. */
const STATES: ReadonlySet<EventChannel> = new Set([IPC_CHANNELS.SUPABASE_CACHE_UPDATED]);

/** Tells one window. Never throws: an event for a window that is gone is dropped. */
export function sendToWindow<Channel extends EventChannel>(
  window: ShellWindow | undefined,
  channel: Channel,
  ...args: EventContract[Channel]
): void {
  if (!window || window.destroyed) return;
  window.post({ kind: 'event', channel, args, ...(STATES.has(channel) && { isState: true }) });
}

/** Takes everything that the page of a window says; the shell calls it. */
export async function receiveFromPage(window: ShellWindow, said: FromPage): Promise<void> {
  const event: ChannelEvent = { window };
  if (said.kind === 'message') {
    for (const listener of listeners.get(said.channel) ?? []) {
      try {
        await listener(event, ...said.args);
      } catch (error) {
        console.error(`[Channels] A listener of "${said.channel}" failed:`, error);
      }
    }
    return;
  }
  const handler = handlers.get(said.channel);
  try {
    if (!handler) throw new Error(`No handler registered for '${said.channel}'`);
    const value = await handler(event, ...said.args);
    window.post({ kind: 'answer', id: said.id, value });
  } catch (error) {
    const failure = error instanceof FailureError ? error.failure : undefined;
    window.post({ kind: 'refusal', id: said.id, message: messageOf(error), failure });
  }
}
