/*
 * Looks for the first reason why a host or the internet cannot be reached, and turns it into a
 * diagnosis. Names are resolved one after the other with this computer's settings, and name
 * servers are asked directly only if a name is reported as not found. The first finding about a
 * name ends the search, and the internet probe runs when the names reveal nothing. Addresses found
 * on the way collect in one list that the later answers share.
 */
import { lookup, Resolver } from 'node:dns/promises';
import { isIP } from 'node:net';
import { codeOf, messageOf } from '#node/errors';
import { HttpError, requestText } from '#node/http';
import { isPrivateAddress } from '#node/private-address';
import { services } from '#node/services';
import { FAILURES, type Failure } from '#shared/texts/failures';
import { formatPhrase } from '#shared/texts/phrase';
import type { NetworkDiagnosis } from '#shared/types/contract/network/reachability';

const RESOLVER_MS = 2000;
const GATEWAY_MS = 4000;

/** Resolves a host name to its addresses. */
export type Lookup = (host: string) => Promise<readonly string[]>;

const systemLookup: Lookup = async (host) =>
  (await lookup(host, { all: true })).map(({ address }) => address);

/** Asks one name server directly, without this computer's settings. */
const ask = async (server: string, host: string): Promise<readonly string[]> => {
  const resolver = new Resolver({ timeout: RESOLVER_MS, tries: 1 });
  resolver.setServers([server]);
  // Any error counts as no answer, including a time-out. Only IPv4 addresses are requested.
  return resolver.resolve4(host).catch(() => []);
};

async function isKnownTo(servers: readonly string[], host: string): Promise<boolean> {
  for (const server of servers) if ((await ask(server, host)).length > 0) return true;
  return false;
}

type Finding = Pick<NetworkDiagnosis, 'state' | 'title' | 'details' | 'resolvedIps'> & {
  readonly failure: Failure;
};

/** Resolves a host name and returns the network problem that the result reveals, if any. */
async function inspectName(
  host: string,
  resolveHost: Lookup,
  allAddresses: string[],
): Promise<Finding | undefined> {
  const { resolvers, otherResolver, knownName } = services().network;
  const resolver = resolvers[0] ?? '';
  const filtered = { state: 'dns_sinkholed', title: 'Connection Blocked by DNS Filter' } as const;
  try {
    const addresses = await resolveHost(host);
    // Added before the check, so the list covers all hosts resolved so far. Two names with the
    // same address put it there twice.
    allAddresses.push(...addresses);
    // One private address is enough, even if public ones stand beside it.
    const address = addresses.find(isPrivateAddress);
    if (!address) return undefined;
    console.warn('[NetworkDiagnostic] Sinkhole/private IP detected:', host, addresses);
    return {
      ...filtered,
      failure: { code: 'namePointsInside', values: { host, address, resolver } },
      details: `Resolved addresses: ${addresses.join(', ')}`,
      resolvedIps: addresses,
    };
  } catch (error) {
    const code = codeOf(error) ?? '';
    if (code === 'ECONNREFUSED' || code === 'ECONNRESET') {
      return {
        state: 'security_blocked',
        title: 'Connection Refused / Blocked by Security Software',
        failure: { code: 'connectionsBlocked', values: {} },
        details: `Error code: ${code} on ${host}`,
      };
    }
    // Other errors, such as a time-out of the name server, prove nothing about the connection, so
    // the remaining hosts and the internet probe decide.
    if (code !== 'ENOTFOUND') return undefined;
    // The system does not find the name but a server asked directly does, so something between
    // them filters it.
    if (await isKnownTo(resolvers, host)) {
      return {
        ...filtered,
        failure: { code: 'nameBlocked', values: { host, resolver } },
        details: `Local DNS returned NXDOMAIN for ${host}, but Cloudflare DNS (${resolver}) resolved it successfully.`,
      };
    }
    // Nobody knows the host, so a name that must exist tells the two remaining cases apart. If it
    // resolves, name servers can be reached and only the host is missing; otherwise there is no
    // connection.
    if (await isKnownTo([resolver, otherResolver], knownName)) return undefined; // the name exists nowhere
    return {
      state: 'offline',
      title: 'No Internet Connection',
      failure: { code: 'noNames', values: {} },
      details: `Error code: ${code}`,
    };
  }
}

/** Checks the connection to the internet itself. */
async function inspectGateway(): Promise<Finding | undefined> {
  try {
    await requestText(services().network.gatewayProbe, { timeoutMs: GATEWAY_MS });
    return undefined;
  } catch (error) {
    // An HTTP error is still an answer from a server, so the connection is poor and not missing.
    if (error instanceof HttpError) {
      return {
        state: 'poor_connection',
        title: 'Unstable Internet Connection',
        failure: { code: 'connectionOdd', values: {} },
        details: `HTTP status: ${error.status}`,
      };
    }
    if ((error as { failure?: Failure }).failure?.code === 'serviceSilent') {
      return {
        state: 'poor_connection',
        title: 'Poor Internet Connection',
        failure: { code: 'connectionSlow', values: {} },
        details: `Gateway probe exceeded ${GATEWAY_MS}ms timeout.`,
      };
    }
    return {
      state: 'offline',
      title: 'No Internet Connection',
      failure: { code: 'noConnection', values: {} },
      details: messageOf(error) || 'Unknown network error',
    };
  }
}

/** The hosts that the application needs to work. */
function coreHosts(): readonly string[] {
  const { webApi, tunnels } = services();
  // Empty addresses are dropped first, because the URL constructor throws on them. The host name
  // comes without the port.
  return [webApi, tunnels.api].filter(Boolean).map((url) => new URL(url).hostname);
}

/** Finds out what blocks the connection to the internet or to one of these hosts. Never fails. */
export async function inspectNetwork(
  targetHost = '',
  others: readonly string[] = [],
  resolveHost = systemLookup,
): Promise<NetworkDiagnosis> {
  const testedAt = Date.now();
  const target = targetHost.trim();
  const core = coreHosts();
  // A set keeps the order of insertion and drops duplicates, so the user's target is checked first
  // and a host named twice is checked once.
  const hosts = new Set([target, ...core, ...others.map((host) => host.trim())]);
  const resolvedIps: string[] = [];
  // The message is built from the failure, so the text and the code that the caller receives
  // always belong together.
  const answer = (host: string, { failure, ...finding }: Finding): NetworkDiagnosis => ({
    ...finding,
    message: formatPhrase(FAILURES, failure),
    failure,
    targetHost: host,
    testedAt,
  });

  for (const host of hosts) {
    // IP addresses need no name server, and localhost names always lead to this computer.
    if (!host || isIP(host) || /(?:^|\.)localhost$/.test(host)) continue;
    const finding = await inspectName(host, resolveHost, resolvedIps);
    // Later hosts and the internet probe are skipped, because one blocked name already explains
    // the problem.
    if (finding) return answer(host, finding);
  }
  const mainHost = target || core[0] || '';
  const finding = await inspectGateway();
  if (finding) {
    // Without a connection the collected addresses are left out. With a poor one they are
    // included, since the names did resolve.
    return answer(mainHost, finding.state === 'offline' ? finding : { ...finding, resolvedIps });
  }
  return {
    state: 'online',
    title: 'Connected',
    message: 'Internet connection is healthy.',
    targetHost: mainHost,
    resolvedIps,
    testedAt,
  };
}
