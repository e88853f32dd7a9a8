import { networkInterfaces } from 'node:os';
import { isDeepStrictEqual } from 'node:util';
import { defaultHealthCheck } from '#node/retry';
import { getLanIpv4 } from '../../app/system-info';
import { getGlobalIPv6, type Relay } from './ipv6-relay';
import type { PeerOffer } from './peer-offer';
import type { PortMapping } from './port-mapping';
import { type PublishedAddresses, publishAddresses } from './published-addresses';

/** After as many failures, the router is not expected to open ports again. */
const MAX_FAILED_RENEWALS = 3;

interface Opened {
  /** The local address of this computer. */
  readonly lanAddress: string | null;
  readonly mapping?: PortMapping;
  readonly relay?: Relay;
  readonly offer?: PeerOffer;
}

/** The connections to a running server, and what was published about them. */
export class FriendConnections {
  #published: PublishedAddresses | undefined;
  /** These may change while the connections stay open. */
  #publicAddress: string | null;
  #ipv6: string | null;
  #offer: PeerOffer | undefined;
  #failedRenewals = 0;

  constructor(
    private readonly port: number,
    private readonly opened: Opened,
  ) {
    this.#publicAddress = opened.mapping?.host ?? null;
    this.#ipv6 = opened.relay?.ip ?? null;
    this.#offer = opened.offer;
  }

  /** Publishes the current addresses for friends, if they have changed. */
  async publish(cloudServerId: string, signal: AbortSignal): Promise<void> {
    const { lanAddress, mapping, relay } = this.opened;
    const offer = this.#offer;
    const newAddresses: PublishedAddresses = {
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
    if (isDeepStrictEqual(newAddresses, this.#published)) return;
    await publishAddresses(cloudServerId, newAddresses, signal);
    this.#published = newAddresses;
  }

  /**
   * Keeps the connections open and reads their current addresses. Returns 'lost' when this computer or its
   * router has a new address, or when the router no longer opens ports. Players who joined through an old peer
   * offer stay connected.
   */
  async renew(renewOffer: (current?: PeerOffer) => Promise<PeerOffer | undefined>): Promise<'open' | 'lost'> {
    const { lanAddress, mapping, relay } = this.opened;
    const lanNow = await getLanIpv4();
    if (!lanNow) throw new Error('This computer is in no network');
    if (lanNow !== lanAddress) return 'lost';
    if (mapping) {
      try {
        this.#publicAddress = (await mapping.renew()) ?? null;
      } catch (error) {
        // During an outage the router may only be restarting.
        if (await defaultHealthCheck()) this.#failedRenewals++;
        if (this.#failedRenewals < MAX_FAILED_RENEWALS) throw error;
        return 'lost';
      }
      this.#failedRenewals = 0;
      return this.#publicAddress ? 'open' : 'lost';
    }
    const own = Object.values(networkInterfaces()).flatMap((addresses = []) => addresses);
    const isThere = own.some(({ address }) => address === this.#ipv6);
    if (relay && !isThere) this.#ipv6 = getGlobalIPv6(networkInterfaces()) ?? null;
    this.#offer = await renewOffer(this.#offer);
    return 'open';
  }
}
