import { abortableSleep, isAbort, throwIfAborted } from '#node/cancellation';
import { defaultHealthCheck } from '#node/retry';
import type { GameProtocol } from '#shared/types/contract/servers/live';
import { getServerListSnapshot } from '../../servers/list';
import { getCachedServerStatus, setCachedServerStatus } from '../../servers/live';
import { needsUserAction } from '../tunnel-service';
import { getTunnelInfo, serverPortOf, tunnelsSnapshot } from '../tunnels';
import { pingJavaHost } from './java-ping';
import { udpProbe } from './probes';
import { isReachableFromOutside, remainingMs } from './status-service';
import { getTunnelAccess, mainTunnelId, type PublicAddress, type TunnelAccess } from './targets';
import { collectTunnelDiagnostics } from './tunnel-diagnostics';

/** Tunnels need a moment after the server is ready. Until then, an unreachable tunnel is not reported as closed. */
const OPENING_MS = 10_000;
const MAX_PAUSE_MS = 32_000;
/** As long as the outside service's answers are usually valid. */
const BEDROCK_PAUSE_MS = 65_000;

/** Tries to reach an address as players do, and asks the outside service if that fails. */
async function isReachable(
  protocol: GameProtocol,
  address: PublicAddress,
  signal: AbortSignal,
): Promise<boolean | undefined> {
  const answers =
    protocol === 'java' ? await pingJavaHost(address, signal) : (await udpProbe(address, 2)).successes > 0;
  if (answers) return true;
  const isSeen = await isReachableFromOutside(protocol, address, signal);
  if (isSeen !== undefined || answers === undefined) return isSeen;
  return (await defaultHealthCheck()) ? false : undefined;
}

/** Checks repeatedly whether players of one protocol can join a running server from the internet. */
export class ReachabilityWatch {
  /** When the server, or its current tunnel, began to open. */
  #since = performance.now();
  #repetition: AbortController | undefined;
  #lastAccess: string;
  /** Whether the last check succeeded, which makes a missing answer meaningful. */
  #wasReachable = false;
  /** Whether the cause of the current failure was searched for already. */
  #isDiagnosed = false;

  /** `run` is aborted when the server ends; the checks end with it. */
  constructor(
    private readonly serverId: string,
    private readonly protocol: GameProtocol,
    private readonly run: AbortSignal,
  ) {
    this.#lastAccess = JSON.stringify(this.#getAccess());
    this.#restart();
  }

  /** How long a new check would only repeat the last answer. */
  get remainingMs(): number {
    const access = this.#getAccess();
    return access.is === 'open' ? remainingMs(this.protocol, access.address) : 0;
  }

  /** Call when tunnels or servers have changed. The checks start again if this server's tunnel has. */
  handleChange(): void {
    const access = this.#getAccess();
    const now = JSON.stringify(access);
    if (now === this.#lastAccess) return;
    this.#lastAccess = now;
    this.#wasReachable = false;
    if (access.is === 'open') this.#since = performance.now();
    this.#restart();
  }

  /** Checks at once, because the user asked for it. */
  async check(): Promise<void> {
    if (await this.#checkOnce(this.run)) this.#repetition?.abort();
    else if (!this.#repetition || this.#repetition.signal.aborted) this.#restart();
  }

  clear(): void {
    this.#report(undefined);
  }

  #getAccess(): TunnelAccess {
    const server = getServerListSnapshot().find(({ id }) => id === this.serverId);
    if (!server) return { is: 'not known' };
    const tunnel = getTunnelInfo(mainTunnelId(server, this.protocol));
    const access = getTunnelAccess(tunnel, this.protocol, serverPortOf(server));
    // Players join through the agent. It usually reconnects by itself, and reports that.
    const { connectionState = 'online', agentFailure } = tunnelsSnapshot().meta;
    if (access.is !== 'open' || connectionState === 'online') return access;
    return { is: needsUserAction(agentFailure) ? 'closed' : 'not known' };
  }

  /** Repeats the check until players can join, with growing pauses. */
  #restart(): void {
    this.#repetition?.abort();
    const chain = new AbortController();
    this.#repetition = chain;
    this.#repeat(AbortSignal.any([chain.signal, this.run]))
      .catch((error) => {
        if (!isAbort(error)) console.error('[PublicStatus] The reachability checks have stopped:', error);
      })
      .finally(() => chain.abort());
  }

  async #repeat(signal: AbortSignal): Promise<void> {
    for (let step = 0; ; step++) {
      await abortableSleep(this.#pauseMs(step), signal);
      if (await this.#checkOnce(signal)) return;
      // The cause lies in the tunnel's state, and `handleChange` restarts the checks when that changes.
      if (this.#getAccess().is !== 'open' && this.#isSettled) return;
    }
  }

  #pauseMs(step: number): number {
    if (this.protocol === 'java') return Math.min(MAX_PAUSE_MS, 1000 * 2 ** step);
    if (step > 0) return this.remainingMs || BEDROCK_PAUSE_MS;
    return Math.max(1000, this.#since + OPENING_MS - performance.now());
  }

  get #isSettled(): boolean {
    return performance.now() >= this.#since + OPENING_MS;
  }

  async #checkOnce(signal: AbortSignal): Promise<boolean | undefined> {
    const access = this.#getAccess();
    let reachable: boolean | undefined;
    if (access.is === 'closed') reachable = false;
    if (access.is === 'open') reachable = await isReachable(this.protocol, access.address, signal);
    throwIfAborted(signal);

    if (access.is === 'open' && reachable === false && this.#isSettled && !this.#isDiagnosed) {
      this.#isDiagnosed = true;
      const { serverId, protocol } = this;
      void collectTunnelDiagnostics({ address: access.address, serverId, protocol }, this.run);
    }
    if (reachable) this.#isDiagnosed = false;
    // Current Bedrock games use a protocol that neither this check nor the service supports.
    const isCertain = access.is === 'closed' || this.protocol === 'java' || this.#wasReachable;
    if (reachable === false && !(isCertain && this.#isSettled)) reachable = undefined;
    if (reachable !== undefined) this.#wasReachable = reachable;
    this.#report(reachable);
    return reachable;
  }

  #report(reachable: boolean | undefined): void {
    const { serverId, protocol } = this;
    if (getCachedServerStatus(serverId)?.reachability?.[protocol] === reachable) return;
    setCachedServerStatus({ serverId, reachability: { [protocol]: reachable } });
  }
}
