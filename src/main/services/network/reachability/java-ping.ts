import { connect } from 'node:net';
import { AbortError } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { reliableRetry } from '#node/retry';
import type { PublicAddress } from './targets';

const ANSWER_MS = 2000;
const RETRIES = 2;
const UNKNOWN_NAME = new Set(['ENOTFOUND', 'EAI_AGAIN']);
/** A real status, icon included, is shorter. */
const MAX_BYTES = 1024 * 1024;

function varInt(value: number): Buffer {
  const bytes: number[] = [];
  let rest = value >>> 0;
  for (; rest > 0x7f; rest >>>= 7) bytes.push((rest & 0x7f) | 0x80);
  return Buffer.from([...bytes, rest]);
}

const withLength = (...parts: readonly Buffer[]): Buffer => {
  const body = Buffer.concat(parts);
  return Buffer.concat([varInt(body.length), body]);
};

function statusRequest({ host, port }: PublicAddress): Buffer {
  const portBytes = Buffer.alloc(2);
  portBytes.writeUInt16BE(port);
  const anyVersion = varInt(-1);
  const forStatus = varInt(1);
  const handshake = withLength(varInt(0), anyVersion, withLength(Buffer.from(host)), portBytes, forStatus);
  return Buffer.concat([handshake, withLength(varInt(0))]);
}

/** Whether the received data are a complete server status; undefined while data are missing. */
function isStatus(received: Buffer): boolean | undefined {
  let at = 0;
  const number = () => {
    let value = 0;
    for (let shift = 0; shift < 35; shift += 7) {
      const byte = received[at++];
      if (byte === undefined) return undefined;
      value |= (byte & 0x7f) << shift;
      if (byte < 0x80) return value;
    }
    return -1;
  };
  const length = number();
  if (length === undefined) return undefined;
  if (length < 1 || length > MAX_BYTES) return false;
  if (received.length < at + length) return undefined;
  if (number() !== 0) return false;
  const textLength = number() ?? 0;
  try {
    const status: unknown = JSON.parse(received.toString('utf8', at, at + textLength));
    return typeof status === 'object' && status !== null;
  } catch {
    return false;
  }
}

function askOnce(address: PublicAddress, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const socket = connect(address);
    let received = Buffer.alloc(0);
    const end = (error?: Error) => {
      clearTimeout(timer);
      signal.removeEventListener('abort', cancel);
      socket.destroy();
      if (error) reject(error);
      else resolve();
    };
    // Handled by hand, because a socket that gets the signal itself never removes its listener.
    const cancel = () => end(new AbortError());
    signal.addEventListener('abort', cancel, { once: true });
    const timer = setTimeout(() => end(new Error(`No answer after ${ANSWER_MS / 1000} s`)), ANSWER_MS);
    socket.once('error', end);
    socket.once('close', () => end(new Error('The server closed the connection')));
    socket.once('connect', () => socket.write(statusRequest(address)));
    socket.on('data', (chunk) => {
      received = Buffer.concat([received, chunk]);
      const answer = isStatus(received);
      if (answer !== undefined) end(answer ? undefined : new Error('Not the answer of a Minecraft server'));
    });
  });
}

/**
 * Asks a Java server for its status, as the game's server list does. Undefined when the host name cannot be
 * resolved on this computer, since others may still resolve it. Throws only when cancelled.
 */
export async function pingJavaHost(
  address: PublicAddress,
  signal: AbortSignal,
): Promise<boolean | undefined> {
  try {
    await reliableRetry(() => askOnce(address, signal), { maxRetries: RETRIES, signal });
    return true;
  } catch (error) {
    if (signal.aborted) throw error;
    return UNKNOWN_NAME.has(codeOf(error) ?? '') ? undefined : false;
  }
}
