/*
 * Compares a server's Geyser configuration with what a NetherNet tunnel needs and reports the
 * differences, without changing the file. The server type leads to the path of the configuration,
 * whose text is read and parsed; the values found there become flags, and the flags become a list
 * of issues. A missing file ends the check early with an issue of its own.
 */
import type { Document } from 'yaml';
import { services } from '#node/services';
import type { GeyserConfigHealth, GeyserConfigIssue } from '#shared/types/contract/network/geyser';
import type { NetherNetTunnel } from '#shared/types/control/geyser';
import { parseConfig, readConfig } from './configuration';
import { configPathOf, flavourOf } from './flavours';
import { readProvider } from './provider-state';

type Flags = Pick<
  GeyserConfigHealth,
  'wrongMode' | 'missingOrWrongToken' | 'wrongAdvertiseAddress' | 'wrongProviderState'
>;

/**
 * The record type forces an entry for every new flag, and the order here is the order of the
 * reported issues. A token that differs from the tunnel's is also reported as missing_token.
 */
const ISSUES: Readonly<Record<keyof Flags, GeyserConfigIssue>> = {
  wrongMode: 'wrong_mode',
  missingOrWrongToken: 'missing_token',
  wrongAdvertiseAddress: 'wrong_advertise_address',
  wrongProviderState: 'wrong_provider_state',
};

const HEALTHY: Flags = { wrongMode: false, missingOrWrongToken: false, wrongAdvertiseAddress: false };

/**
 * Derives the verdict from the flags so that the two cannot disagree: with only wrongMode set,
 * issues is ['wrong_mode'] and healthy is false.
 */
function judged(flags: Flags) {
  const issues = Object.entries(ISSUES).flatMap(([flag, issue]) => (flags[flag as keyof Flags] ? issue : []));
  return { ...flags, issues, healthy: issues.length === 0 };
}

/**
 * A missing or null setting becomes an empty string, so callers test for '' alone.
 */
const textAt = (document: Document, ...path: readonly string[]): string =>
  String(document.getIn(['bedrock', ...path]) ?? '').trim();

/**
 * The addresses may stand in either of two places, and both count. An empty document, a value that
 * is no list and blank entries all yield nothing.
 */
function addressesIn(document: Document): readonly string[] {
  const { bedrock } = document.toJS() ?? {};
  const lists: readonly unknown[] = [
    bedrock?.signaling?.['advertise-addresses'],
    bedrock?.['advertise-addresses'],
  ];
  return lists
    .flatMap((list) => (Array.isArray(list) ? list : []))
    .map((address) => String(address ?? '').trim())
    .filter((address) => address !== '');
}

/** Checks whether Geyser's settings let Bedrock players in through a tunnel. Without a tunnel, the result is healthy. */
export async function checkGeyserHealth(
  serverType: unknown,
  tunnel?: NetherNetTunnel | null,
): Promise<GeyserConfigHealth> {
  const flavour = flavourOf(serverType);
  const relPath = flavour && configPathOf(flavour);
  const text = relPath && (await readConfig(relPath));
  const hasNethernetTunnel = Boolean(tunnel);
  // An unknown server type ends here too. Without a configuration the flags stay false, and only a
  // tunnel turns its absence into an issue.
  if (!relPath || text === undefined) {
    const issues = tunnel ? (['config_missing'] as const) : [];
    return { ...HEALTHY, healthy: !tunnel, configExists: false, hasNethernetTunnel, issues };
  }
  const document = await parseConfig(text, relPath).catch(() => undefined);
  if (!document) {
    const broken = { wrongMode: true, missingOrWrongToken: true, wrongAdvertiseAddress: true };
    return { configExists: true, hasNethernetTunnel, ...judged(broken) };
  }
  const transport = textAt(document, 'transport');
  const mode = textAt(document, 'signaling', 'mode');
  const token = textAt(document, 'signaling', 'nxs', 'token');
  const addresses = addressesIn(document);
  const provider = await readProvider(relPath);
  // Any advertised address is wrong with a tunnel. A tunnel without a known token accepts any
  // token that is not empty, and an unrecorded provider is no fault.
  const flags: Flags = tunnel
    ? {
        wrongMode: transport !== 'nethernet' || mode !== 'nxs',
        missingOrWrongToken: token === '' || (tunnel.token !== undefined && tunnel.token !== token),
        wrongAdvertiseAddress: addresses.length > 0,
        wrongProviderState: provider !== undefined && provider !== services().tunnels.netherNetSignalling,
      }
    : { ...HEALTHY, wrongProviderState: false };
  // Only the presence of the token is reported, which keeps its value out of the result.
  return {
    configExists: true,
    hasNethernetTunnel,
    ...judged(flags),
    currentMode: mode || null,
    currentTransport: transport || null,
    currentTokenPresent: token !== '',
    currentAdvertiseAddresses: addresses,
    expectedAdvertiseAddress: null,
    currentProviderStateUrl: provider ?? null,
  };
}
