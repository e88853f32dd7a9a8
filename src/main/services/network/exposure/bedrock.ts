import { networkInterfaces } from 'node:os';
import { isDeepStrictEqual } from 'node:util';
import { throwIfAborted, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import {
  describePlayerPorts,
  listenPortsOf,
  OWN_PUBLIC_ADDRESS,
  publicAddressIn,
  withPublicAddress,
} from '#shared/rules/listen-ports';
import { canHaveTunnel, editionOf } from '#shared/rules/server-kinds';
import { type ParsedServerProperties, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { Failure } from '#shared/texts/failures';
import type { StoredServer } from '#shared/types/server-record';
import { getLanIpv4 } from '../../app/system-info';
import { readServerList } from '../../servers/list';
import { getCachedServerStatus, setCachedServerStatus, showWarningInConsole } from '../../servers/live';
import { readServerProperties, updateServerProperties } from '../../servers/properties';
import { findPublicAddress } from './peer-offer';
import { Router } from './router';

/** The start of the server waits for this search. */
const SEARCH_MS = 2000;
/** Some routers take longer, so the search is repeated while the server runs. */
const LONG_SEARCH_MS = 10_000;
const UDP_PORTS = 'server-udp-ports';

/** How this computer can be reached from the internet. */
type PublicAccess =
  | { readonly is: 'unknown' }
  /** The router has no public address of its own, so none of its ports can be reached. */
  | { readonly is: 'shared' }
  | { readonly is: 'direct' | 'router'; readonly address: string };

async function findPublicAccess(limitMs: number, signal?: AbortSignal): Promise<PublicAccess> {
  const limit = timeLimit(limitMs, signal);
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

type Properties = ParsedServerProperties['properties'];

async function readBedrockSettings({ serverPath = '', serverType }: StoredServer) {
  const { properties } = parseServerPropertiesRobust(await readServerProperties(serverPath), serverType);
  const present = publicAddressIn(properties[UDP_PORTS]);
  const isOfUser = present !== undefined && present !== properties[OWN_PUBLIC_ADDRESS];
  return { properties, present, isOfUser };
}

/**
 * Writes the public address into a Bedrock server's settings, because players outside the local network
 * need it there. An address that the user entered stays. The owner is told what else is needed.
 */
export async function writePublicAddress(server: StoredServer, signal: AbortSignal): Promise<void> {
  const { id, serverPath = '', serverType } = server;
  if (editionOf(serverType) !== 'bedrock') return;
  const { properties, present, isOfUser } = await readBedrockSettings(server);
  if (canHaveTunnel(properties) || listenPortsOf(serverType, properties).length === 0) return;
  const publicAccess: PublicAccess = isOfUser ? { is: 'unknown' } : await findPublicAccess(SEARCH_MS, signal);
  const access: PublicAccess =
    publicAccess.is === 'unknown' && present ? { is: 'router', address: present } : publicAccess;
  const address = 'address' in access ? access.address : present;
  const ports = address !== present && withPublicAddress(properties[UDP_PORTS], address);
  if (address && ports) {
    await updateServerProperties(
      { id, serverPath, serverType },
      { [UDP_PORTS]: ports, [OWN_PUBLIC_ADDRESS]: address },
    );
  }
  tellOwner(id, await adviceFor(access, properties));
  nextCheckAt = 0;
}

function tellOwner(serverId: string, advice: Failure): void {
  setCachedServerStatus({ serverId, outside: advice });
  showWarningInConsole(serverId, advice);
}

async function adviceFor(access: PublicAccess, properties: Properties): Promise<Failure> {
  const { own, forwarded } = describePlayerPorts(properties[UDP_PORTS]);
  const port = Number(properties['server-port'] ?? 19132);
  switch (access.is) {
    case 'unknown':
      return { code: 'bedrockAddressUnknown', values: {} };
    case 'shared':
      return { code: 'bedrockAddressShared', values: {} };
    case 'direct':
      return { code: 'bedrockNeedsFirewall', values: { address: access.address, port, ports: own } };
    case 'router': {
      const computer = (await getLanIpv4()) ?? 'localhost';
      const values = { address: access.address, port, ports: forwarded, computer };
      return { code: 'bedrockNeedsForwarding', values };
    }
  }
}

const CHECK_MS = 5 * 60_000;
let nextCheckAt = 0;

/** Checks the public address for all running Bedrock servers, if that is due at this time. */
export async function checkPublicAddresses(dueAt: number): Promise<void> {
  if (nextCheckAt > dueAt) return;
  nextCheckAt = Date.now() + CHECK_MS;
  for (const server of await readServerList()) {
    const lastAdvice = getCachedServerStatus(server.id)?.outside;
    if (!lastAdvice || editionOf(server.serverType) !== 'bedrock') continue;
    await checkPublicAddress(server, lastAdvice).catch((error) =>
      console.warn(`[Bedrock] Could not check the public address of ${server.name}:`, messageOf(error)),
    );
  }
}

/** Tells the owner when the public address is new, because the game reads it only at its start. */
async function checkPublicAddress(server: StoredServer, lastAdvice: Failure): Promise<void> {
  const { properties, present, isOfUser } = await readBedrockSettings(server);
  if (isOfUser) return;
  const access = await findPublicAccess(LONG_SEARCH_MS);
  if (access.is === 'unknown') return;
  const advice: Failure =
    'address' in access && access.address !== present
      ? { code: 'bedrockAddressChanged', values: { address: access.address } }
      : await adviceFor(access, properties);
  // The server may have stopped or restarted in the meantime.
  const isCurrent = getCachedServerStatus(server.id)?.outside === lastAdvice;
  if (isCurrent && !isDeepStrictEqual(advice, lastAdvice)) tellOwner(server.id, advice);
}
