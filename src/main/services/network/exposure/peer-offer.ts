import { connect, type Socket } from 'node:net';
import type { DataChannel, PeerConnection } from 'node-datachannel';
import { abortable, throwIfAborted, timeLimit } from '#node/cancellation';
import { isPrivateAddress } from '#node/private-address';
import { services } from '#node/services';

const GATHERING_MS = 10_000;

/** What a friend's game needs to connect to this computer through its router. */
export interface PeerOffer {
  readonly ufrag: string;
  readonly pwd: string;
  readonly ip: string;
  readonly port: number;
  close(): void;
}

/** The ICE credentials in a session description. The last ones are valid. */
export function parseSdpIceInfo(sdp: string): { readonly ufrag?: string; readonly pwd?: string } {
  const last = (name: string) => [...sdp.matchAll(new RegExp(`^a=${name}:(\\S+)`, 'gm'))].at(-1)?.[1];
  return { ufrag: last('ice-ufrag'), pwd: last('ice-pwd') };
}

/** The IPv4 address in a session description: the public one, or else the local one. */
export function chooseCandidate(sdp: string): { readonly ip: string; readonly port: number } | undefined {
  const candidates = [...sdp.matchAll(/^a=candidate:(.+)$/gm)]
    .map(([, text = '']) => text.trim().split(/\s+/))
    .filter((fields) => fields.length >= 6 && !fields[4]?.includes(':'));
  const [, , , , ip, port] = candidates.find((fields) => fields.includes('srflx')) ?? candidates[0] ?? [];
  return ip && port ? { ip, port: Number(port) } : undefined;
}

type Channel = Pick<DataChannel, 'sendMessageBinary' | 'onMessage' | 'onClosed' | 'close' | 'isOpen'>;

/** A message that only keeps the channel open and is not meant for the game. */
const isKeepAlive = (message: Buffer) => message.length === 1 && message[0] === 0;

/** Forwards data between a friend's game and the server. Connects when the friend's game sends its first message. */
export function setupRawBridge(channel: Channel, gamePort: number): () => void {
  let game: Socket | undefined;
  const open = () => {
    const socket = connect(gamePort, '127.0.0.1');
    socket.on('data', (chunk) => channel.isOpen() && channel.sendMessageBinary(chunk));
    socket.on('error', (error) => console.warn('[P2P] MC Socket Error:', error.message));
    socket.once('close', () => channel.close());
    return socket;
  };
  channel.onMessage((message) => {
    const bytes = Buffer.from(message as Buffer);
    if (isKeepAlive(bytes)) return;
    game ??= open();
    if (!game.destroyed) game.write(bytes);
  });
  const close = () => game?.destroy();
  channel.onClosed(close);
  return close;
}

const PUBLIC_IPV4 = /^a=candidate:(?:\S+ ){4}[\d.]+ \d+ typ srflx/;

/**
 * The description of a peer with its public IPv4 address, if there is one. Does not wait for answers over IPv6, which
 * take half a minute to fail where it is broken.
 */
export const gatherDescription = (
  peer: Pick<PeerConnection, 'localDescription' | 'onLocalCandidate' | 'onGatheringStateChange'>,
) =>
  new Promise<string>((resolve) => {
    const finish = () => {
      const sdp = peer.localDescription()?.sdp;
      if (sdp) resolve(sdp);
    };
    peer.onLocalCandidate((candidate) => PUBLIC_IPV4.test(candidate) && finish());
    peer.onGatheringStateChange((state) => state === 'complete' && finish());
  });

/** Creates a peer-to-peer offer, and accepts friends through it until it is closed. */
export async function createIceOffer(
  serverId: string,
  gamePort: number,
  signal: AbortSignal,
): Promise<PeerOffer> {
  const { default: library } = await import('node-datachannel');
  throwIfAborted(signal);
  const peer = new library.PeerConnection(serverId, { iceServers: [services().stun] });
  const bridges: (() => void)[] = [];
  const close = () => {
    for (const end of bridges.splice(0)) end();
    peer.close();
  };
  try {
    const description = gatherDescription(peer);
    peer.onDataChannel((channel) => bridges.push(setupRawBridge(channel, gamePort)));
    peer.createDataChannel('initialization-only'); // the library searches for addresses only with a channel
    const sdp = await abortable(description, timeLimit(GATHERING_MS, signal));
    const { ufrag, pwd } = parseSdpIceInfo(sdp);
    const candidate = chooseCandidate(sdp);
    if (!candidate || !ufrag || !pwd) throw new Error('No valid IPv4 candidates gathered.');
    return { ufrag, pwd, ...candidate, close };
  } catch (error) {
    close();
    throw error;
  }
}

/** This computer's IPv4 address on the internet; undefined when the STUN service does not answer. */
export async function findPublicAddress(signal: AbortSignal): Promise<string | undefined> {
  const offer = await createIceOffer('public address', 0, signal);
  offer.close();
  return isPrivateAddress(offer.ip) ? undefined : offer.ip;
}
