/*
 * Tests whether an address answers over TCP or UDP, and how quickly. An attempt opens one socket
 * and resolves to a boolean; `probe` wraps it in a loop that makes the attempts one after another
 * and sums up the results. Each attempt closes its own socket before it resolves, so none stays
 * open during the next one.
 */
import { createSocket } from 'node:dgram';
import { connect } from 'node:net';
import type { PublicAddress } from './targets';

/** Marks packets without a connection in RakNet, the protocol of Bedrock games. */
const MAGIC = Buffer.from('00ffff00fefefefefdfdfdfd12345678', 'hex');
const CLIENT_ID = 0x12345678n;

/** The packet that Bedrock games send to ask whether a server is there. */
function unconnectedPing(): Buffer {
  // The layout is fixed: 1 byte for the kind, 8 for the time at offset 1, 16 for the marker at 9
  // and 8 for the client at 25, 33 in total.
  const ping = Buffer.alloc(33);
  ping.writeUInt8(1);
  ping.writeBigInt64BE(BigInt(Date.now()), 1);
  MAGIC.copy(ping, 9);
  ping.writeBigInt64BE(CLIENT_ID, 25);
  return ping;
}

interface ProbeResult {
  readonly attempts: number;
  readonly successes: number;
  /** In milliseconds, for successful attempts only. */
  readonly average?: number;
}

type Attempt = (address: PublicAddress, timeoutMs: number) => Promise<boolean>;

const connects: Attempt = ({ host, port }, timeoutMs) =>
  new Promise((resolve) => {
    const socket = connect({ host, port, timeout: timeoutMs });
    const answer = (connected: boolean) => {
      socket.destroy();
      resolve(connected);
    };
    socket.once('connect', () => answer(true));
    // This event alone leaves the socket open, so `answer` has to destroy it.
    socket.once('timeout', () => answer(false));
    socket.once('error', () => answer(false));
  });

/** Any answer means that a server is there. */
const answersPing: Attempt = ({ host, port }, timeoutMs) =>
  new Promise((resolve) => {
    const socket = createSocket('udp4');
    let isOver = false;
    const answer = (answered: boolean) => {
      // Closing a datagram socket twice throws, and a message, an error and the timer can follow
      // each other.
      if (isOver) return;
      isOver = true;
      clearTimeout(timer);
      socket.close();
      resolve(answered);
    };
    const timer = setTimeout(answer, timeoutMs, false);
    socket.once('message', () => answer(true));
    socket.once('error', () => answer(false));
    socket.send(unconnectedPing(), port, host, (error) => error && answer(false));
  });

const probe =
  (attempt: Attempt) =>
  async (address: PublicAddress, attempts = 5, timeoutMs = 2000): Promise<ProbeResult> => {
    const times: number[] = [];
    for (let made = 0; made < attempts; made++) {
      const startedAt = performance.now();
      if (await attempt(address, timeoutMs)) times.push(performance.now() - startedAt);
    }
    const sum = times.reduce((total, time) => total + time, 0);
    // Without a success the average is left out, since 0 / 0 would give NaN. Times of 10.2 and
    // 11.5 give 21.7 / 2 = 10.85, rounded to 11.
    return {
      attempts,
      successes: times.length,
      ...(times.length > 0 && { average: Math.round(sum / times.length) }),
    };
  };

export const tcpProbe = probe(connects);
export const udpProbe = probe(answersPing);
