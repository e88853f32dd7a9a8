import { randomUUID } from 'node:crypto';
import { freePort } from '../free-port';

/** Guest and free accounts have no regions and no paid kinds of tunnels. */
export type Plan = 'guest' | 'free' | 'premium';
export type PortType = 'tcp' | 'udp' | 'both';

export interface SandboxTunnel {
  readonly id: string;
  name: string | null;
  readonly kind: string;
  readonly portType: PortType;
  localPort: number;
  enabled: boolean;
  region: string;
  /** The public port on 127.0.0.1, where the stand-in agent listens. */
  port: number;
  /** The number of queries until the tunnel has its address. */
  pollsLeft: number;
  readonly netherNetToken: string | null;
  move?: { readonly target: string; pollsLeft: number; failure?: string };
  disabledReason?: string | null;
  expires?: { readonly disable_at?: string | null; readonly remove_at?: string | null } | null;
}

export interface SandboxAccount {
  readonly agentId: string;
  plan: Plan;
  readonly tunnels: SandboxTunnel[];
  readonly allowed: { tcp: number; udp: number };
  /** Whether an agent has connected with the key, which is required before the first tunnel. */
  hasConnected: boolean;
  /** The reason why the account's agent cannot connect. */
  status?: 'agent-over-limit' | 'agent-disabled' | 'banned';
  routing?: unknown;
}

const PLAN_IN_KEY = /^sandbox-(guest|free|premium)-/;

/** The state of the service. A key contains its plan, so that keys of an earlier run stay valid. */
export class TunnelAccounts {
  readonly #accounts = new Map<string, SandboxAccount>();
  readonly #revoked = new Set<string>();

  /** Creates an agent with a new key. */
  issueKey(plan: Plan): string {
    const key = `sandbox-${plan}-${randomUUID()}`;
    this.#accounts.set(key, newAccount(plan, false));
    return key;
  }

  /** Imitates the deletion of the agent on the service's website. */
  revoke(key: string): void {
    this.#revoked.add(key);
  }

  of(key: string): SandboxAccount | undefined {
    const plan = PLAN_IN_KEY.exec(key)?.[1] as Plan | undefined;
    if (!plan || this.#revoked.has(key)) return undefined;
    const account = this.#accounts.get(key) ?? newAccount(plan, true);
    this.#accounts.set(key, account);
    removeExpired(account);
    return account;
  }
}

const newAccount = (plan: Plan, hasConnected: boolean): SandboxAccount => ({
  agentId: randomUUID(),
  plan,
  tunnels: [],
  allowed: { tcp: 4, udp: 4 },
  hasConnected,
});

const isPast = (time: string | null | undefined) => Boolean(time) && Date.parse(time ?? '') <= Date.now();

function removeExpired({ tunnels }: SandboxAccount): void {
  for (const tunnel of [...tunnels]) {
    if (isPast(tunnel.expires?.remove_at)) tunnels.splice(tunnels.indexOf(tunnel), 1);
    else if (isPast(tunnel.expires?.disable_at)) tunnel.disabledReason ??= 'expired';
  }
}

export const claimed = ({ tunnels }: SandboxAccount, protocol: 'tcp' | 'udp') =>
  tunnels.filter(({ portType }) => portType === protocol || portType === 'both').length;

/** Each query of a tunnel brings its pending changes one step closer to their end. */
export async function advance(tunnel: SandboxTunnel): Promise<void> {
  if (tunnel.pollsLeft > 0) tunnel.pollsLeft--;
  const { move } = tunnel;
  if (!move || move.failure || move.pollsLeft-- > 0) return;
  tunnel.region = move.target;
  tunnel.port = await freePort();
  tunnel.move = undefined;
}
