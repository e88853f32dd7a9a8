import { networkInterfaces } from 'node:os';
import { isDeepStrictEqual } from 'node:util';
import { getLanIpv4 } from '../../app/system-info';
import { getGlobalIPv6, type Relay } from './ipv6-relay';
import type { PeerOffer } from './peer-offer';
import type { PortMapping } from './port-mapping';
import { type PublishedWays, publishWays } from './published';

interface Opened {
  /** The address of this computer in its own network. */
  readonly lanAddress: string | null;
  readonly mapping?: PortMapping;
  readonly relay?: Relay;
  readonly offer?: PeerOffer;
}

/** The ways into a running server, and what friends were told of them. */
export class Ways {
  #published: PublishedWays | undefined;
  /** These change while the ways themselves stay open. */
  #publicAddress: string | null;
  #ipv6: string | null;
  #offer: PeerOffer | undefined;

  constructor(
    private readonly port: number,
    private readonly opened: Opened,
  ) {
    this.#publicAddress = opened.mapping?.host ?? null;
    this.#ipv6 = opened.relay?.ip ?? null;
    this.#offer = opened.offer;
  }

  /** Tells friends, unless they know already. */
  async publish(cloudId: string, signal: AbortSignal): Promise<void> {
    const { lanAddress, mapping, relay } = this.opened;
    const offer = this.#offer;
    const ways: PublishedWays = {
      port: String(mapping?.port ?? this.port),
      ipv4: this.#publicAddress,
      LAN_ip: lanAddress,
      ipv6: this.#ipv6,
      ipv6_port: relay ? String(relay.port) : null,
      ICE_ufrag: offer?.ufrag ?? null,
      ICE_pwd: offer?.pwd ?? null,
      ICE_ip: offer?.ip ?? null,
      ICE_port: offer ? String(offer.port) : null,
    };
    if (isDeepStrictEqual(ways, this.#published)) return;
    await publishWays(cloudId, ways, signal);
    this.#published = ways;
  }

  /**
   * Keeps the ways open, and finds out where they begin now. "lost": they lead to an address that this computer or its
   * router has no more. Players who came in by an old offer keep it.
   */
  async renew(renewOffer: (known?: PeerOffer) => Promise<PeerOffer | undefined>): Promise<'open' | 'lost'> {
    const { lanAddress, mapping, relay } = this.opened;
    const lanNow = await getLanIpv4();
    if (!lanNow) throw new Error('This computer is in no network');
    if (lanNow !== lanAddress) return 'lost';
    if (mapping) {
      this.#publicAddress = (await mapping.renew()) ?? null;
      return this.#publicAddress ? 'open' : 'lost';
    }
    const own = Object.values(networkInterfaces()).flatMap((addresses = []) => addresses);
    const isThere = own.some(({ address }) => address === this.#ipv6);
    if (relay && !isThere) this.#ipv6 = getGlobalIPv6(networkInterfaces()) ?? null;
    this.#offer = await renewOffer(this.#offer);
    return 'open';
  }
}
