import { randomBytes } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { services } from '#node/services';

const BINDING_REQUEST = 0x0001;
const BINDING_ANSWER = 0x0101;
const COOKIE = 0x2112a442;
const HEADER_BYTES = 20;
const REPEAT_MS = 500;
const IPV4 = 1;
const [MAPPED, XOR_MAPPED] = [0x0001, 0x0020];

/** The IPv4 address in an answer of the STUN service. */
function addressIn(answer: Buffer, request: Buffer): string | undefined {
  const isAnswer = answer.length >= HEADER_BYTES && answer.readUInt16BE(0) === BINDING_ANSWER;
  if (!isAnswer || !answer.subarray(4, HEADER_BYTES).equals(request.subarray(4))) return undefined;
  for (let at = HEADER_BYTES; at + 12 <= answer.length; ) {
    const [kind, length] = [answer.readUInt16BE(at), answer.readUInt16BE(at + 2)];
    if ((kind === MAPPED || kind === XOR_MAPPED) && answer.readUInt8(at + 5) === IPV4) {
      const address = answer.readUInt32BE(at + 8) ^ (kind === XOR_MAPPED ? COOKIE : 0);
      return [24, 16, 8, 0].map((shift) => (address >>> shift) & 0xff).join('.');
    }
    at += 4 + Math.ceil(length / 4) * 4;
  }
  return undefined;
}

/** Asks a STUN service for this computer's public address. Throws when the signal is aborted. */
export async function findPublicAddress(signal: AbortSignal): Promise<string> {
  const [, host = '', port = '3478'] = /^stun:(.+?)(?::(\d+))?$/.exec(services().stun) ?? [];
  const request = Buffer.alloc(HEADER_BYTES);
  request.writeUInt16BE(BINDING_REQUEST, 0);
  request.writeUInt32BE(COOKIE, 4);
  randomBytes(12).copy(request, 8);
  const socket = createSocket('udp4');
  // Repeated, because a packet can be lost and the host name may not be resolved at first.
  const ask = () => socket.send(request, Number(port), host, () => {});
  const repeating = setInterval(ask, REPEAT_MS);
  try {
    ask();
    for (;;) {
      const [answer] = (await once(socket, 'message', { signal })) as [Buffer];
      const address = addressIn(answer, request);
      if (address) return address;
    }
  } finally {
    clearInterval(repeating);
    socket.close();
  }
}
