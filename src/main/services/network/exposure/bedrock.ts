import { networkInterfaces } from 'node:os';
import { throwIfAborted } from '#node/cancellation';
import { isPrivateAddress } from '#node/private-address';
import { listensOf, publicAddressIn, withPublicAddress } from '#shared/rules/listen-ports';
import { canHaveTunnel } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { Failure } from '#shared/texts/failures';
import type { StoredServer } from '#shared/types/server-record';
import { getLanIpv4 } from '../../app/system-info';
import { updateServerInList } from '../../servers/list';
import { setCachedServerStatus, warnInConsole } from '../../servers/live';
import { readServerProperties, updateServerProperties } from '../../servers/properties';
import { Router } from './router';
import { addressSeenOutside } from './stun';

/** The server waits for this at each start. */
const SEARCH_MS = 2000;
const UDP_PORTS = 'server-udp-ports';

/** How the internet reaches this computer. */
type PublicWay =
  | { readonly is: 'unknown' }
  /** The router itself has no address on the internet, so that no port of it can be reached. */
  | { readonly is: 'shared' }
  | { readonly is: 'direct' | 'router'; readonly address: string };

async function findPublicWay(signal: AbortSignal): Promise<PublicWay> {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(SEARCH_MS)]);
  const seen = addressSeenOutside(limit).catch(() => undefined);
  const ofRouter = Router.find(limit)
    .then(async (router) => ({ address: await router.publicAddress(limit) }))
    .catch(() => undefined);
  const address = await seen;
  const own = Object.values(networkInterfaces()).flatMap((addresses = []) => addresses);
  if (address && own.some((one) => one.address === address)) return { is: 'direct', address };
  const router = await ofRouter;
  throwIfAborted(signal);
  // Behind a VPN the internet sees another address than the one whose ports the router forwards.
  if (router?.address) return { is: 'router', address: router.address };
  if (!address || isPrivateAddress(address)) return { is: 'unknown' };
  return router ? { is: 'shared' } : { is: 'router', address };
}

/**
 * Games outside the home network find a Bedrock server only where its settings name the public address. An address that
 * the user has entered stays. The owner is told what else it takes.
 */
export async function placePublicAddress(server: StoredServer, signal: AbortSignal): Promise<void> {
  const { id, serverPath = '', serverType } = server;
  if (serverType !== 'bedrock') return;
  const { properties } = parseServerPropertiesRobust(await readServerProperties(serverPath));
  if (canHaveTunnel(properties) || listensOf(serverType, properties).length === 0) return;
  const present = publicAddressIn(properties[UDP_PORTS]);
  const isOfUser = present !== undefined && present !== server.publicAddress;
  const found: PublicWay = isOfUser ? { is: 'unknown' } : await findPublicWay(signal);
  const way: PublicWay = found.is === 'unknown' && present ? { is: 'router', address: present } : found;
  const address = 'address' in way ? way.address : present;
  if (address !== present) {
    await updateServerInList(id, { publicAddress: address });
    const ports = withPublicAddress(properties[UDP_PORTS], address);
    if (ports) await updateServerProperties({ id, serverPath }, { [UDP_PORTS]: ports });
  }
  const outside = adviceFor(way, {
    port: Number(properties['server-port'] ?? 19132),
    ports: String(withPublicAddress(properties[UDP_PORTS], undefined) ?? ''),
    computer: (await getLanIpv4()) ?? 'localhost',
  });
  setCachedServerStatus({ serverId: id, outside });
  warnInConsole(id, outside);
}

interface Place {
  readonly port: number;
  readonly ports: string;
  readonly computer: string;
}

function adviceFor(way: PublicWay, place: Place): Failure {
  switch (way.is) {
    case 'unknown':
      return { code: 'bedrockAddressUnknown', values: {} };
    case 'shared':
      return { code: 'bedrockAddressShared', values: {} };
    case 'direct':
      return { code: 'bedrockNeedsFirewall', values: { address: way.address, ...place } };
    case 'router':
      return { code: 'bedrockNeedsForwarding', values: { address: way.address, ...place } };
  }
}
