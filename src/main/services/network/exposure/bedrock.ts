import { networkInterfaces } from 'node:os';
import { throwIfAborted } from '#node/cancellation';
import { listensOf, publicAddressIn, withPublicAddress } from '#shared/rules/listen-ports';
import { canHaveTunnel } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { Failure } from '#shared/texts/failures';
import type { StoredServer } from '#shared/types/server-record';
import { getLanIpv4 } from '../../app/system-info';
import { updateServerInList } from '../../servers/list';
import { setCachedServerStatus, showWarningInConsole } from '../../servers/live';
import { readServerProperties, updateServerProperties } from '../../servers/properties';
import { findPublicAddress } from './peer-offer';
import { Router } from './router';

/** The start of the server waits for this search. */
const SEARCH_MS = 2000;
const UDP_PORTS = 'server-udp-ports';

/** How this computer can be reached from the internet. */
type PublicAccess =
  | { readonly is: 'unknown' }
  /** The router has no public address of its own, so none of its ports can be reached. */
  | { readonly is: 'shared' }
  | { readonly is: 'direct' | 'router'; readonly address: string };

async function findPublicAccess(signal: AbortSignal): Promise<PublicAccess> {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(SEARCH_MS)]);
  const seen = findPublicAddress(limit).catch(() => undefined);
  const ofRouter = Router.find(limit)
    .then(async (router) => ({ address: await router.publicAddress(limit) }))
    .catch(() => undefined);
  const address = await seen;
  const own = Object.values(networkInterfaces()).flatMap((addresses = []) => addresses);
  if (address && own.some((one) => one.address === address)) return { is: 'direct', address };
  const router = await ofRouter;
  throwIfAborted(signal);
  // Behind a VPN, the address that the internet sees is not the router's, which forwards the ports.
  if (router?.address) return { is: 'router', address: router.address };
  if (!address) return { is: 'unknown' };
  return router ? { is: 'shared' } : { is: 'router', address };
}

/**
 * Writes the public address into a Bedrock server's settings, because players outside the local network
 * need it there. An address that the user entered stays. The user is told what else is needed.
 */
export async function writePublicAddress(server: StoredServer, signal: AbortSignal): Promise<void> {
  const { id, serverPath = '', serverType } = server;
  if (serverType !== 'bedrock') return;
  const { properties } = parseServerPropertiesRobust(await readServerProperties(serverPath));
  if (canHaveTunnel(properties) || listensOf(serverType, properties).length === 0) return;
  const present = publicAddressIn(properties[UDP_PORTS]);
  const isOfUser = present !== undefined && present !== server.publicAddress;
  const found: PublicAccess = isOfUser ? { is: 'unknown' } : await findPublicAccess(signal);
  const access: PublicAccess = found.is === 'unknown' && present ? { is: 'router', address: present } : found;
  const address = 'address' in access ? access.address : present;
  if (address !== present) {
    await updateServerInList(id, { publicAddress: address });
    const ports = withPublicAddress(properties[UDP_PORTS], address);
    if (ports) await updateServerProperties({ id, serverPath }, { [UDP_PORTS]: ports });
  }
  const outside = adviceFor(access, {
    port: Number(properties['server-port'] ?? 19132),
    ports: String(withPublicAddress(properties[UDP_PORTS], undefined) ?? ''),
    computer: (await getLanIpv4()) ?? 'localhost',
  });
  setCachedServerStatus({ serverId: id, outside });
  showWarningInConsole(id, outside);
}

interface Place {
  readonly port: number;
  readonly ports: string;
  readonly computer: string;
}

function adviceFor(access: PublicAccess, place: Place): Failure {
  switch (access.is) {
    case 'unknown':
      return { code: 'bedrockAddressUnknown', values: {} };
    case 'shared':
      return { code: 'bedrockAddressShared', values: {} };
    case 'direct':
      return { code: 'bedrockNeedsFirewall', values: { address: access.address, ...place } };
    case 'router':
      return { code: 'bedrockNeedsForwarding', values: { address: access.address, ...place } };
  }
}
