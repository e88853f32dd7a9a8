import type { Socket } from 'node:net';
import { WebSocket } from 'ws';

/** With this much waiting, a reader has to show that it still reads. A busy machine makes it slow, but not so slow. */
const MUCH = 4 * 1024 * 1024;
const PATIENCE_MS = 60_000;
/** Nobody gets to hold more of the service's memory. */
const TOO_MUCH = 32 * 1024 * 1024;

interface Subscriber {
  readonly socket: Socket;
  isCorked: boolean;
  isWatched: boolean;
}

/**
 * The connections that follow the console. What they are sent in one turn goes out as one write, each text still a
 * message of its own. A reader that has stopped reading is dropped; the others never wait for it.
 */
export class Subscribers {
  readonly #all = new Map<WebSocket, Subscriber>();

  get any(): boolean {
    return this.#all.size > 0;
  }

  /** `socket` is what the connection runs over. */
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
    if (waiting > TOO_MUCH) connection.terminate();
    else if (waiting > MUCH && !subscriber.isWatched) this.#watch(connection, subscriber, text);
    else connection.send(text, ignore);
  }

  /** Sends, and drops the reader unless it has read up to this text before long. */
  #watch(connection: WebSocket, subscriber: Subscriber, text: string): void {
    subscriber.isWatched = true;
    const timer = setTimeout(() => connection.terminate(), PATIENCE_MS);
    connection.send(text, () => {
      clearTimeout(timer);
      subscriber.isWatched = false;
    });
  }
}

/** A failed send needs no answer: the connection's end follows it. */
const ignore = () => {};
