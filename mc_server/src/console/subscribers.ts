import type { Socket } from 'node:net';
import { WebSocket } from 'ws';

/** With this many unsent bytes, a reader must show that it still reads. A slow reader on a busy machine stays below. */
const WATCH_ABOVE = 4 * 1024 * 1024;
const MAX_SILENCE_MS = 60_000;
/** The limit of memory for a single reader. */
const DROP_ABOVE = 32 * 1024 * 1024;

interface Subscriber {
  readonly socket: Socket;
  isCorked: boolean;
  isWatched: boolean;
}

/**
 * The connections that follow the console. Messages of one event-loop turn are written together, but stay separate
 * messages. A reader that has stopped reading is dropped; the others never wait for it.
 */
export class Subscribers {
  readonly #all = new Map<WebSocket, Subscriber>();

  get any(): boolean {
    return this.#all.size > 0;
  }

  /** `socket` is the transport of the connection. */
  add(connection: WebSocket, socket: Socket): void {
    this.#all.set(connection, { socket, isCorked: false, isWatched: false });
  }

  remove(connection: WebSocket): void {
    this.#all.delete(connection);
  }

  send(text: string): void {
    for (const connection of this.#all.keys()) this.sendTo(connection, text);
  }

  sendTo(connection: WebSocket, text: string): void {
    const subscriber = this.#all.get(connection);
    if (!subscriber || connection.readyState !== WebSocket.OPEN) return;
    if (!subscriber.isCorked) {
      subscriber.isCorked = true;
      subscriber.socket.cork();
      process.nextTick(() => {
        subscriber.isCorked = false;
        subscriber.socket.uncork();
      });
    }
    const waiting = connection.bufferedAmount;
    if (waiting > DROP_ABOVE) connection.terminate();
    else if (waiting > WATCH_ABOVE && !subscriber.isWatched) this.#watch(connection, subscriber, text);
    else connection.send(text, ignore);
  }

  /** Sends a text, and drops the reader unless the text arrives in time. */
  #watch(connection: WebSocket, subscriber: Subscriber, text: string): void {
    subscriber.isWatched = true;
    const timer = setTimeout(() => connection.terminate(), MAX_SILENCE_MS);
    connection.send(text, () => {
      clearTimeout(timer);
      subscriber.isWatched = false;
    });
  }
}

/** A failed send is followed by the "close" event, which is handled. */
const ignore = () => {};
