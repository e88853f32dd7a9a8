import { UdpStandIn } from '../udp-stand-in';

const COOKIE = 0x2112a442;

/** Returns the client's public address, as if the client were behind a router with this address. */
export const stun = (publicAddress = '203.0.113.9') =>
  new UdpStandIn(
    'stun',
    (question, { port }) => {
      if (question.readUInt16BE(0) !== 1) return undefined;
      const address = Buffer.from(publicAddress.split('.').map(Number)).readUInt32BE();
      const answer = Buffer.alloc(32);
      answer.writeUInt16BE(0x0101, 0);
      answer.writeUInt16BE(12, 2);
      question.copy(answer, 4, 4, 20);
      answer.writeUInt16BE(0x0020, 20); // the mapped address, encoded so that routers do not rewrite it
      answer.writeUInt16BE(8, 22);
      answer.writeUInt8(1, 25);
      answer.writeUInt16BE(port ^ (COOKIE >>> 16), 26);
      answer.writeUInt32BE((address ^ COOKIE) >>> 0, 28);
      return answer;
    },
    (udp) => ({ stun: `stun:${udp}` }),
  );
