import koffi from 'koffi';
import type { Protocol } from '#shared/rules/server-kinds';

const iphlpapi = koffi.load('iphlpapi.dll');
const types = ['void *', koffi.inout('uint *'), 'int', 'uint', 'int', 'uint'];
const readTcp = iphlpapi.func('GetExtendedTcpTable', 'uint', types);
const readUdp = iphlpapi.func('GetExtendedUdpTable', 'uint', types);

const IPV4 = 2;
const IPV6 = 23;
const TCP_LISTENERS = 3;
const UDP_LISTENERS = 1;
const TOO_SMALL = 122;

/** The lists of open ports: how to read them, the size of an entry, and where it contains the port. */
const LISTS = {
  tcp: [
    { read: readTcp, family: IPV4, kind: TCP_LISTENERS, entrySize: 24, portAt: 8 },
    { read: readTcp, family: IPV6, kind: TCP_LISTENERS, entrySize: 56, portAt: 20 },
  ],
  udp: [
    { read: readUdp, family: IPV4, kind: UDP_LISTENERS, entrySize: 12, portAt: 4 },
    { read: readUdp, family: IPV6, kind: UDP_LISTENERS, entrySize: 28, portAt: 20 },
  ],
} as const satisfies Record<Protocol, unknown>;

function readList({ read, family, kind, entrySize, portAt }: (typeof LISTS)[Protocol][number]) {
  const size: [number] = [0];
  let list = Buffer.alloc(0);
  let result = TOO_SMALL;
  while (result === TOO_SMALL) {
    list = Buffer.alloc(size[0] + 4096); // more may open meanwhile
    size[0] = list.length;
    result = read(list, size, 0, family, kind, 0);
  }
  if (result !== 0) throw new Error(`Windows does not list its open ports: error ${result}`);
  return Array.from({ length: list.readUInt32LE(0) }, (_, index) =>
    list.readUInt16BE(4 + index * entrySize + portAt),
  );
}

/** Whether a program listens on a port, on any address of this computer. */
export const isListenedOn = (port: number, protocol: Protocol): boolean =>
  LISTS[protocol].some((list) => readList(list).includes(port));
