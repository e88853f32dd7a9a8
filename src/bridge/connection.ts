import { type State, withKnownRows } from '#shared/rules/known-rows';
import type { HostTransport, ToPage } from '#shared/types/core/bridge-protocol';

/*
 * The page's scripts share these built-in functions and may replace any of them later. Checks and messages to
 * the host therefore use only functions captured here while loading. Dictionaries and messages have no
 * prototype, so that a `toJSON` defined by the page cannot change a message.
 */
const { create } = Object;
const NativePromise = Promise;

export function dictionary<Value>(): Record<string | number, Value | undefined> {
  return create(null);
}

type Callback = (...payload: unknown[]) => void;

interface Subscription {
  readonly callback: Callback;
  ended: boolean;
}

interface Waiting {
  readonly resolve: (answer: unknown) => void;
  readonly reject: (error: Error) => void;
}

/** JSON has no `undefined`. Trailing ones are dropped, so that the host's default values apply. */
function withoutTrailingUndefined(args: readonly unknown[]): readonly unknown[] {
  let length = args.length;
  while (length > 0 && args[length - 1] === undefined) length -= 1;
  return args.slice(0, length);
}

/** The error with which a request fails when the host refuses it. */
function errorOf({ message, failure }: Extract<ToPage, { kind: 'refusal' }>): Error {
  const error: Error & { failure?: typeof failure } = new Error(message);
  if (failure) error.failure = failure;
  return error;
}

type HostEvent = Extract<ToPage, { kind: 'event' }>;

export type HostConnection = ReturnType<typeof connect>;

/** Requests, one-way messages and subscriptions over the shell's transport, for any channel. */
export function connect(transport: HostTransport) {
  const waiting = dictionary<Waiting>();
  const subscriptions = dictionary<readonly Subscription[]>();
  const states = dictionary<State>();
  let lastId = 0;

  function post(kind: 'request' | 'message', channel: string, args: readonly unknown[], id?: number): void {
    const message = create(null);
    message.kind = kind;
    message.channel = channel;
    message.args = withoutTrailingUndefined(args);
    if (id !== undefined) message.id = id;
    transport.post(message);
  }

  function end(channel: string, ended: readonly Subscription[]): void {
    for (const subscription of ended) subscription.ended = true;
    subscriptions[channel] = subscriptions[channel]?.filter((subscription) => !subscription.ended);
  }

  function deliver(channel: string, payload: readonly unknown[]): void {
    for (const subscription of subscriptions[channel] ?? []) {
      const { callback, ended } = subscription;
      if (ended) continue; // an earlier callback may have ended this subscription
      try {
        callback(...payload);
      } catch (error) {
        reportError(error); // the other callbacks still receive the event
      }
    }
  }

  /**
   * The full state for a shortened event; undefined when the earlier state went to a page that is gone. The
   * host then sends all of it.
   */
  function wholeState({ channel, args, isShortened }: HostEvent): readonly unknown[] | undefined {
    const last = states[channel];
    if (isShortened && !last) return undefined;
    const state = withKnownRows(args[0] as State, last ?? {});
    states[channel] = state;
    return [withKnownRows(state, {})]; // copies, because the page may sort its lists
  }

  transport.onMessage((message) => {
    if (message.kind === 'event') {
      const args = message.isState ? wholeState(message) : message.args;
      if (args) deliver(message.channel, args);
      return;
    }
    const pendingRequest = waiting[message.id];
    delete waiting[message.id];
    if (message.kind === 'answer') pendingRequest?.resolve(message.value);
    else pendingRequest?.reject(errorOf(message));
  });

  return {
    request(channel: string, ...args: readonly unknown[]): Promise<unknown> {
      return new NativePromise((resolve, reject) => {
        lastId += 1;
        const id = lastId;
        waiting[id] = { resolve, reject };
        try {
          post('request', channel, args, id);
        } catch (error) {
          delete waiting[id];
          throw error; // the promise rejects with this error
        }
      });
    },

    send(channel: string, ...args: readonly unknown[]): void {
      post('message', channel, args);
    },

    /** The returned function ends only this subscription. */
    subscribe(channel: string, callback: Callback): () => void {
      const subscription: Subscription = { callback, ended: false };
      subscriptions[channel] = [...(subscriptions[channel] ?? []), subscription];
      return () => end(channel, [subscription]);
    },

    /** Ends the latest subscription of this callback. */
    unsubscribe(channel: string, callback: Callback): void {
      const latest = subscriptions[channel]?.findLast((subscription) => subscription.callback === callback);
      if (latest) end(channel, [latest]);
    },

    unsubscribeAll(channel: string): void {
      end(channel, subscriptions[channel] ?? []);
    },
  };
}
