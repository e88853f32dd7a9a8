import { abortableSleep, isAbort, throwIfAborted } from '#node/cancellation';
import { defaultHealthCheck } from '#node/retry';
import type { GameProtocol } from '#shared/types/contract/servers/live';
import { getServerListSnapshot } from '../../servers/list';
import { getCachedServerStatus, setCachedServerStatus } from '../../servers/live';
import { needsUser } from '../tunnel-service';
import { getTunnelInfo, serverPortOf, tunnelsSnapshot } from '../tunnels';
import { pingJavaHost } from './java-ping';
import { udpProbe } from './probes';
import { isSeenFromOutside, remainingMs } from './status-service';
import { mainTunnelId, type PublicAddress, type Way, wayThrough } from './targets';
import { collectTunnelDiagnostics } from './tunnel-diagnostics';

/** Tunnels open when their server is ready, and take a moment: until then nobody is told that they are closed. */
const SETTLE_MS = 10_000;
const LONGEST_PAUSE_MS = 32_000;
const BEDROCK_PAUSE_MS = 65_000;

/** Tries an address the way players do, and asks the outside service when that does not work. */
async function isReachable(
  protocol: GameProtocol,
  address: PublicAddress,
  signal: AbortSignal,
): Promise<boolean | undefined> {
  const answers =
    protocol === 'java' ? await pingJavaHost(address, signal) : (await udpProbe(address, 2)).successes > 0;
  if (answers) return true;
  const isSeen = await isSeenFromOutside(protocol, address, signal);
  if (isSeen !== undefined || answers === undefined) return isSeen;
  return (await defaultHealthCheck()) ? false : undefined;
}

/** Finds out whether players of one protocol can come into a running server from the internet. */
export class Watch {
  /** When the server, or its way in as it is now, began to open. */
  #since = performance.now();
  #chain: AbortController | undefined;
  #wayBefore: string;
  /** Somebody could come in the last time, so that silence means something. */
  #wasReachable = false;

  /** `run` is aborted when the server ends: from then on nobody asks for it, and nothing more is told. */
  constructor(
    private readonly serverId: string,
    private readonly protocol: GameProtocol,
    private readonly run: AbortSignal,
  ) {
    this.#wayBefore = JSON.stringify(this.#way());
    this.#follow();
  }

  /** How long a check could tell nothing new. */
  get remainingMs(): number {
    const way = this.#way();
    return way.is === 'open' ? remainingMs(this.protocol, way.address) : 0;
  }

  /** Another tunnel, or the same in another state, is another matter. */
  noteChange(): void {
    const way = this.#way();
    const now = JSON.stringify(way);
    if (now === this.#wayBefore) return;
    this.#wayBefore = now;
    this.#wasReachable = false;
    if (way.is === 'open') this.#since = performance.now();
    this.#follow();
  }

  /** Looks at once, because somebody wants to know. */
  async check(): Promise<void> {
    if (await this.#look(this.run)) this.#chain?.abort();
    else if (!this.#chain || this.#chain.signal.aborted) this.#follow();
  }

  forget(): void {
    this.#tell(undefined);
  }

  #way(): Way {
    const server = getServerListSnapshot().find(({ id }) => id === this.serverId);
    if (!server) return { is: 'not known' };
    const tunnel = getTunnelInfo(mainTunnelId(server, this.protocol));
    const way = wayThrough(tunnel, this.protocol, serverPortOf(server));
    // Players come through the agent. It mostly comes back by itself, which is heard.
    const { connectionState = 'online', agentFailure } = tunnelsSnapshot().meta;
    if (way.is !== 'open' || connectionState === 'online') return way;
    return { is: needsUser(agentFailure) ? 'closed' : 'not known' };
  }

  /** Looks again and again until players can come in, with longer and longer pauses. */
  #follow(): void {
    this.#chain?.abort();
    const chain = new AbortController();
    this.#chain = chain;
    this.#repeat(AbortSignal.any([chain.signal, this.run]))
      .catch((error) => {
        if (!isAbort(error)) console.error('[PublicStatus] The checks have ended:', error);
      })
      .finally(() => chain.abort());
  }

  async #repeat(signal: AbortSignal): Promise<void> {
    for (let step = 0; ; step++) {
      await abortableSleep(this.#pauseMs(step), signal);
      if (await this.#look(signal)) return;
      // What keeps players out, or keeps us from knowing, is for the tunnel to change, and that is heard.
      if (this.#way().is !== 'open' && this.#isSettled) return;
    }
  }

  #pauseMs(step: number): number {
    if (this.protocol === 'java') return Math.min(LONGEST_PAUSE_MS, 1000 * 2 ** step);
    if (step > 0) return this.remainingMs || BEDROCK_PAUSE_MS;
    return Math.max(1000, this.#since + SETTLE_MS - performance.now());
  }

  get #isSettled(): boolean {
    return performance.now() >= this.#since + SETTLE_MS;
  }

  async #look(signal: AbortSignal): Promise<boolean | undefined> {
    const way = this.#way();
    let reachable: boolean | undefined;
    if (way.is === 'closed') reachable = false;
    if (way.is === 'open') reachable = await isReachable(this.protocol, way.address, signal);
    throwIfAborted(signal);

    // Today's Bedrock games speak a language that neither we nor the service can ask in.
    const isCertain = way.is === 'closed' || this.protocol === 'java' || this.#wasReachable;
    if (reachable === false && !(isCertain && this.#isSettled)) reachable = undefined;
    if (reachable === false && this.#wasReachable && way.is === 'open') {
      const { serverId, protocol } = this;
      void collectTunnelDiagnostics({ address: way.address, serverId, protocol }, this.run);
    }
    if (reachable !== undefined) this.#wasReachable = reachable;
    this.#tell(reachable);
    return reachable;
  }

  #tell(reachable: boolean | undefined): void {
    const { serverId, protocol } = this;
    if (getCachedServerStatus(serverId)?.reachability?.[protocol] === reachable) return;
    setCachedServerStatus({ serverId, reachability: { [protocol]: reachable } });
  }
}
