import { UdpStandIn } from '../udp-stand-in';

const HEADER = 12;

/** The requested name, and the end of the question. */
function nameIn(question: Buffer): { readonly name: string; readonly end: number } {
  const labels: string[] = [];
  let at = HEADER;
  for (let length = question[at] ?? 0; length > 0; length = question[at] ?? 0) {
    labels.push(question.toString('latin1', at + 1, at + 1 + length));
    at += 1 + length;
  }
  return { name: labels.join('.'), end: at + 5 };
}

/** An answer with an IPv4 address, or with the error for an unknown name. */
function answerTo(question: Buffer, end: number, address: string | undefined): Buffer {
  const header = Buffer.from(question.subarray(0, HEADER));
  header.writeUInt16BE(address ? 0x8180 : 0x8183, 2);
  header.writeUInt16BE(1, 4);
  header.writeUInt16BE(address ? 1 : 0, 6);
  header.writeUInt32BE(0, 8);
  const record = [0xc0, HEADER, 0, 1, 0, 1, 0, 0, 0, 60, 0, 4, ...(address ?? '').split('.').map(Number)];
  return Buffer.concat([header, question.subarray(HEADER, end), Buffer.from(address ? record : [])]);
}

/** A public name server, its page for a connection check, and a service that locates addresses. */
export function nameServer() {
  const names = new Map([['google.com', '142.250.74.46']]);
  const standIn = new UdpStandIn(
    'name-server',
    (question) => {
      const { name, end } = nameIn(question);
      return answerTo(question, end, names.get(name));
    },
    (udp, url) => ({
      network: {
        resolvers: [udp],
        otherResolver: udp,
        gatewayProbe: `${url}/cdn-cgi/trace`,
        places: [`${url}/place`],
      },
    }),
    {
      'GET /cdn-cgi/trace': { body: 'ip=203.0.113.9\n' },
      'GET /place': {
        json: { ip: '203.0.113.9', city: 'Lisbon', region: 'Lisboa', country_name: 'Portugal' },
      },
    },
  );
  return Object.assign(standIn, { names });
}
