import { randomBytes, randomUUID } from 'node:crypto';
import { freePort } from '../free-port';
import type { Reply } from '../reply';
import { type Answer, type Routes, type SeenRequest, StandIn } from '../stand-in';
import {
  advance,
  claimed,
  type Plan,
  type PortType,
  type SandboxAccount,
  type SandboxTunnel,
  TunnelAccounts,
} from './tunnel-accounts';

/** Faults of the stand-in agent from its next request on. */
interface AgentFaults {
  /** Ends the agent with this code. */
  readonly exit?: number;
  /** The agent's error output. */
  readonly says?: string;
  /** Makes the agent ignore requests to end. */
  readonly isStubborn?: boolean;
  /** Imitates blocked UDP: the agent gives up after this time. The real one needs 10 seconds. */
  readonly blockedMs?: number;
}

/** Settings that a test can change at any time. */
interface TunnelSettings {
  /** The number of queries until a tunnel has its address or its new region. */
  pollsUntilReady: number;
  /** Errors by path, returned instead of a result: `{ '/tunnels/create': 'RequiresVerifiedAccount' }`. */
  refusals: Readonly<Record<string, string>>;
  /** The reason why a move to another region fails, reported after some queries. */
  moveFailure?: string;
  /** Refuses to create guest accounts. */
  refusesGuests: boolean;
  /**
   * Goes out with each reply of `/agent`, also with the 401 for an unknown key, so a fault reaches
   * an agent that is not connected.
   */
  agent: AgentFaults;
}

type Body = Readonly<Record<string, unknown>>;
/**
 * What `withKey` gives to an operation. The account is looked up and rid of expired tunnels, but
 * the fields of the body are unchecked, which is why the operations convert or cast them.
 */
interface Asked {
  readonly account: SandboxAccount;
  readonly body: Body;
}

const success = (data: unknown = null): Reply => ({ json: { status: 'success', data } });
/**
 * The body alone tells of the refusal, as no HTTP status is set here. An unknown region and an
 * unknown key differ from this: they answer with 400 and 401.
 */
const refusal = (code: string): Reply => ({ json: { status: 'fail', data: code } });
const UNKNOWN_REGION: Reply = { status: 400, body: 'unknown region' };
/**
 * The prefix is matched in upper or lower case and may be absent: a header with the bare key gives
 * the same key.
 */
const keyIn = ({ headers }: SeenRequest) => headers.authorization?.replace(/^Agent-Key /i, '') ?? '';
/**
 * An empty body counts as an empty object, so a request without parameters needs no body.
 * Malformed JSON throws.
 */
const bodyOf = ({ body }: SeenRequest) => JSON.parse(body.toString() || '{}') as Body;

/** Reads a nested field of parsed JSON. */
const at = (value: unknown, ...path: readonly string[]): unknown =>
  path.reduce<unknown>((inner, name) => (inner as Body | null | undefined)?.[name], value);

/** The regions in the service's own names. It refuses every other one. */
const REGIONS: readonly unknown[] = [
  ...['global', 'north-america', 'europe', 'asia', 'india', 'south-america', 'chile', 'seattle-washington'],
  ...['los-angeles-california', 'denver-colorado', 'dallas-texas', 'chicago-illinois', 'new-york', 'miami'],
  ...['atlanta', 'united-kingdom', 'germany', 'sweden', 'poland', 'romania', 'japan', 'australia'],
];

/**
 * Also true at once for a tunnel that was created while `pollsUntilReady` was 0.
 */
const hasAddress = ({ pollsLeft }: SandboxTunnel) => pollsLeft <= 0;
/**
 * Depends on the id alone, so the domain survives a new name or region. An id that begins with
 * `1b9d6bcd-` gives `tunnel-1b9d6bcd.localhost`.
 */
const domainOf = ({ id }: SandboxTunnel) => `tunnel-${id.slice(0, 8)}.localhost`;

/**
 * The form for `/tunnels/list`. The port is already chosen when the tunnel is created, but stays
 * hidden behind `pending` until the tunnel has its address. `port_end` lies one past the last
 * port: a tunnel on port 4000 reports 4000 and 4001 with a count of 1. Either the user's switch or
 * a `disabledReason` is enough to make a tunnel inactive.
 */
const describe = (tunnel: SandboxTunnel) => ({
  id: tunnel.id,
  name: tunnel.name,
  tunnel_type: tunnel.kind.startsWith('raw') ? null : tunnel.kind,
  port_type: tunnel.portType,
  port_count: 1,
  active: tunnel.enabled && !tunnel.disabledReason,
  region: tunnel.region,
  alloc: hasAddress(tunnel)
    ? {
        status: 'allocated',
        data: {
          static_ip4: '127.0.0.1',
          port_start: tunnel.port,
          port_end: tunnel.port + 1,
          assigned_domain: domainOf(tunnel),
          region: tunnel.region,
        },
      }
    : { status: 'pending' },
  origin: { type: 'agent', data: { local_ip: '127.0.0.1', local_port: tunnel.localPort } },
  disabled_reason: tunnel.disabledReason ?? null,
  expire_notice: tunnel.expires ?? null,
});

/**
 * The form for `/v1/tunnels/list`. That route does not call `advance`, so a client that asks only
 * there sees no progress. Token, addresses and allocations appear together once the tunnel has its
 * address. `region_change` is present as long as `move` is set, and `advance` clears that when the
 * new region takes effect.
 */
const describeV1 = (tunnel: SandboxTunnel) => ({
  id: tunnel.id,
  nethernet_token: hasAddress(tunnel) ? tunnel.netherNetToken : null,
  connect_addresses: hasAddress(tunnel)
    ? [{ type: 'domain', value: { address: domainOf(tunnel), default_port: tunnel.port } }]
    : [],
  public_allocations: hasAddress(tunnel)
    ? [
        {
          type: 'PortAllocation',
          details: { ip: '127.0.0.1', port: tunnel.port, ip_region: tunnel.region },
        },
      ]
    : [],
  region_change: tunnel.move
    ? {
        state: 'allocating',
        details: { status: tunnel.move.failure ?? 'Pending', target_region: tunnel.move.target },
      }
    : null,
});

/**
 * The tunnel service with its agent interface and its website. Any key that begins with "sandbox-guest-",
 * "sandbox-free-" or "sandbox-premium-" is valid. The public addresses of its tunnels are on 127.0.0.1, where the
 * stand-in agent forwards them to local ports.
 */
export function tunnelService() {
  const accounts = new TunnelAccounts();
  // The open claims by code: `/claim/setup` adds one, its page accepts it, and `/claim/exchange`
  // removes it.
  const claims = new Map<string, { isAccepted: boolean }>();
  // The routes read this object at each request, so a change counts from the next one on. The poll
  // count and the move failure are copied into a tunnel or its move, and later changes leave those
  // copies alone.
  const settings: TunnelSettings = { pollsUntilReady: 2, refusals: {}, refusesGuests: false, agent: {} };

  // Wraps an operation that needs a valid key. The order decides the reply: an unknown or revoked
  // key gives 401 even if a refusal is set for the path, and a set refusal returns before the body
  // is parsed, so the operation does not run and changes nothing.
  const withKey =
    (answer: (asked: Asked) => Reply | Promise<Reply>): Answer =>
    (request) => {
      const account = accounts.of(keyIn(request));
      if (!account) {
        const data = { type: 'auth', message: 'InvalidAgentKey' };
        return { status: 401, json: { status: 'error', data } };
      }
      const refused = settings.refusals[request.path];
      return refused ? refusal(refused) : answer({ account, body: bodyOf(request) });
    };

  // Wraps an operation on one existing tunnel. It searches only the caller's own account, so the
  // id of another account's tunnel gives `TunnelNotFound`. `act` changes the tunnel in place and
  // has to finish synchronously, because nothing waits for it before the success is sent.
  const change = (act: (tunnel: SandboxTunnel, asked: Asked) => void): Answer =>
    withKey((asked) => {
      const tunnel = asked.account.tunnels.find(({ id }) => id === asked.body.tunnel_id);
      if (!tunnel) return refusal('TunnelNotFound');
      act(tunnel, asked);
      return success();
    });

  // The common end of both create routes, which differ only in where the body holds the wanted
  // values. All checks come before the first change, so a refused request leaves the account as it
  // was, and the first failing check decides which refusal the client sees.
  async function create(
    { account, body }: Asked,
    wanted: Pick<SandboxTunnel, 'kind' | 'portType' | 'localPort'> & { readonly region: unknown },
  ): Promise<Reply> {
    const { kind, portType, localPort, region } = wanted;
    const name = body.name as string | null;
    if (!REGIONS.includes(region)) return UNKNOWN_REGION;
    // Accounts from `issueKey` start unconnected, and `/agent` sets this. A key with a valid
    // prefix that was not issued in this run counts as connected from the start.
    if (!account.hasConnected) return refusal('AgentVersionTooOld');
    if ((name?.length ?? 0) > 32) return refusal('TunnelNameTooLong');
    // One of these conditions is enough: a `raw-tcp` tunnel is refused to a free account even in
    // the region `global`.
    const costs = kind === 'nethernet' || kind.startsWith('raw') || region !== 'global';
    if (costs && account.plan !== 'premium') return refusal('RequiresPlayitPremium');
    const protocols = portType === 'both' ? (['tcp', 'udp'] as const) : ([portType] as const);
    // A tunnel for `both` needs room in each protocol. With 4 allowed each, and 3 claimed for TCP
    // and 4 for UDP, `both` is refused because of UDP, while `tcp` still fits. Disabled tunnels
    // count as well.
    if (protocols.some((protocol) => claimed(account, protocol) >= account.allowed[protocol]))
      return refusal('AccountPortLimitReached');
    const tunnel: SandboxTunnel = {
      id: randomUUID(),
      name,
      kind,
      portType,
      localPort,
      enabled: body.enabled !== false,
      region: String(region),
      port: await freePort(),
      pollsLeft: settings.pollsUntilReady,
      netherNetToken: kind === 'nethernet' ? randomBytes(16).toString('hex') : null,
    };
    account.tunnels.push(tunnel);
    return success({ id: tunnel.id });
  }

  // Each of these routes goes through `withKey`, directly or by way of `change`, so the 401 and
  // the refusals by path apply to all of them.
  const operations: Routes = {
    'POST /agents/rundata': withKey(({ account }) =>
      success({
        agent_id: account.agentId,
        account_status: account.status ?? (account.plan === 'guest' ? 'guest' : 'ready'),
        agent_type: 'self-managed',
        account_features: { regional_tunnels: account.plan === 'premium' },
        tunnels: account.tunnels.map((tunnel) => ({
          id: tunnel.id,
          name: tunnel.name,
          local_port: tunnel.localPort,
          disabled: tunnel.disabledReason ?? (tunnel.enabled ? null : 'disabled'),
          tunnel_type: tunnel.kind.startsWith('raw') ? null : tunnel.kind,
          proto: tunnel.portType,
        })),
      }),
    ),
    'POST /tunnels/list': withKey(async ({ account, body }) => {
      // Without a `tunnel_id`, all tunnels are listed and advanced. With one, only that tunnel
      // gets closer to its address, and an unknown id gives an empty list instead of a refusal.
      const found = account.tunnels.filter(({ id }) => !body.tunnel_id || id === body.tunnel_id);
      // Has to come before `describe`, so that the query which ends the wait already shows the
      // address. With `pollsUntilReady` at 2, the first query leaves 1 and reports `pending`, and
      // the second leaves 0 and reports `allocated`.
      await Promise.all(found.map(advance));
      // Counts the whole account, even when the query asks for a single tunnel.
      const allocation = (protocol: 'tcp' | 'udp') => ({
        allowed: account.allowed[protocol],
        claimed: claimed(account, protocol),
      });
      return success({
        tcp_alloc: allocation('tcp'),
        udp_alloc: allocation('udp'),
        tunnels: found.map(describe),
      });
    }),
    'POST /v1/tunnels/list': withKey(({ account }) => success({ tunnels: account.tunnels.map(describeV1) })),
    'POST /tunnels/create': withKey((asked) => {
      const { body } = asked;
      return create(asked, {
        kind: String(body.tunnel_type),
        portType: body.port_type as PortType,
        localPort: Number(at(body, 'origin', 'data', 'local_port')),
        region: at(body, 'alloc', 'details', 'region'),
      });
    }),
    'POST /v1/tunnels/create': withKey((asked) => {
      const { body } = asked;
      // For raw ports, `details` is an object with the protocol, and `tcp` there becomes the kind
      // `raw-tcp`. For other types, `details` is itself the kind, and the tunnel is UDP.
      const isRaw = at(body, 'protocol', 'type') === 'raw-ports';
      const portType = isRaw ? (at(body, 'protocol', 'details', 'port_type') as PortType) : 'udp';
      // The local port is one entry in a list of named fields, and becomes 0 if the list or the
      // entry is absent.
      const fields = (at(body, 'origin', 'data', 'config', 'fields') ?? []) as readonly Body[];
      return create(asked, {
        kind: isRaw ? `raw-${portType}` : String(at(body, 'protocol', 'details')),
        portType,
        localPort: Number(fields.find(({ name }) => name === 'local_port')?.value ?? 0),
        region: at(body, 'endpoint', 'details', 'region'),
      });
    }),
    'POST /tunnels/update': change((tunnel, { body }) => {
      tunnel.localPort = Number(body.local_port);
      // A missing `enabled` switches the tunnel off here, whereas `create` takes a missing one as
      // on.
      tunnel.enabled = Boolean(body.enabled);
    }),
    'POST /tunnels/enable': change((tunnel, { body }) => {
      tunnel.enabled = Boolean(body.enabled);
    }),
    'POST /tunnels/rename': change((tunnel, { body }) => {
      tunnel.name = String(body.name);
    }),
    'POST /tunnels/delete': change((tunnel, { account }) => {
      // `change` has just found the tunnel in this same array, so `indexOf` cannot give -1, with
      // which `splice` would remove the last tunnel.
      account.tunnels.splice(account.tunnels.indexOf(tunnel), 1);
    }),
    'POST /v1/tunnels/regionset': withKey(({ account, body }) => {
      const tunnel = account.tunnels.find(({ id }) => id === body.tunnel_id);
      if (!REGIONS.includes(body.region)) return UNKNOWN_REGION;
      if (!tunnel) return refusal('TunnelNotFound');
      if (account.plan !== 'premium') return refusal('RequiresPlayitPremium');
      const { pollsUntilReady: pollsLeft, moveFailure: failure } = settings;
      // The tunnel keeps its old region and port until `advance` carries out the move. Another
      // request in the meantime replaces the pending move and starts its count again.
      tunnel.move = { target: String(body.region), pollsLeft, failure };
      return success();
    }),
    'POST /agents/routing/set': withKey(({ account, body }) => {
      const region = at(body, 'routing', 'details');
      // Only a region that is given is checked, so a routing without details is accepted. The
      // stored value is replaced as a whole: a request without `disable_ip6` drops an earlier one.
      if (region && !REGIONS.includes(region)) return UNKNOWN_REGION;
      account.routing = { routing: body.routing, disable_ip6: body.disable_ip6 };
      return success();
    }),
    'POST /login/guest': withKey(({ account }) =>
      account.plan === 'guest' ? success({ session_key: randomUUID() }) : refusal('AccountIsNotGuest'),
    ),
  };

  /** Creates an agent key without the product's web API: the user opens a page and accepts. */
  const claiming: Routes = {
    'POST /claim/setup': (request) => {
      const code = String(bodyOf(request).code);
      // A repeated setup keeps the existing claim and its acceptance, so a client can ask here
      // until the answer is `UserAccepted`.
      if (!claims.has(code)) claims.set(code, { isAccepted: false });
      return success(claims.get(code)?.isAccepted ? 'UserAccepted' : 'WaitingForUserVisit');
    },
    'POST /claim/exchange': (request) => {
      const code = String(bodyOf(request).code);
      if (!claims.get(code)?.isAccepted) return refusal('NotAccepted');
      // Makes the exchange work once: a repeat with the same code gets `NotAccepted`.
      claims.delete(code);
      return success({ secret_key: accounts.issueKey('free') });
    },
    'GET /claim/:code': (_request, { code = '' }) => {
      const claim = claims.get(code);
      // Opening the page is the acceptance, but only for a code that `/claim/setup` has
      // registered.
      if (claim) claim.isAccepted = true;
      return { body: claim ? 'The agent now belongs to your account.' : 'Nobody asks for this code.' };
    },
  };

  const standIn = new StandIn(
    'tunnel-service',
    {
      ...operations,
      ...claiming,
      // Tells the stand-in agent the public ports and their local targets.
      'POST /agent': (request) => {
        // The agent asks several times a second, so only its first request stays in the log.
        if (request.query.has('again')) standIn.requests.splice(standIn.requests.indexOf(request), 1);
        const account = accounts.of(keyIn(request));
        // This route does without `withKey`, because the agent has to learn its behaviour even
        // when its key is refused. The refusals by path therefore do not apply here.
        const isOut = { isConnected: false, tunnels: [], behaviour: settings.agent };
        if (!account) return { status: 401, json: isOut };
        // Compared with `undefined`, because a time of 0 also means blocked. Returning here leaves
        // `hasConnected` as it was, so a new account still cannot create a tunnel.
        if (account.status || settings.agent.blockedMs !== undefined) return { json: isOut };
        account.hasConnected = true;
        const open = account.tunnels.filter(
          (tunnel) => tunnel.enabled && !tunnel.disabledReason && hasAddress(tunnel),
        );
        const tunnels = open.map(({ port, portType, localPort }) => ({ port, portType, localPort }));
        return { json: { isConnected: true, tunnels, behaviour: settings.agent } };
      },
      'POST /make_self_managed': success(),
      'GET /api/status': { json: { status: 'online', announcements: {}, networks: [], services: [] } },
    },
    (url) => ({
      productApi: url,
      tunnels: {
        api: url,
        site: url,
        statusPage: url,
        netherNetSignalling: url,
      },
    }),
  );

  return Object.assign(standIn, {
    settings,
    issueKey: (plan: Plan) => accounts.issueKey(plan),
    revoke: (key: string) => accounts.revoke(key),
    /** The account of a key. Tests may change its tunnels and limits. */
    account(key: string): SandboxAccount {
      // This is the live object, so a test's changes show in the next request. A key with a valid
      // prefix that is not yet known gets a new account here instead of the error.
      const account = accounts.of(key);
      if (!account) throw new Error(`The tunnel service does not know the key "${key}"`);
      return account;
    },
  });
}

/**
 * Derived from the function, so whatever is added to the returned object becomes part of the type.
 */
export type TunnelService = ReturnType<typeof tunnelService>;
