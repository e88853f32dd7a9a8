/*
 * Types the requests and answers that the client in client.ts exchanges with the service.
 * `PlayitOperations` ties them together: the name of an operation picks the type of the body that
 * `call` accepts and of the data in the `PlayitAnswer` that it returns. The types are gone at run
 * time, and `call` casts the parsed JSON after checking little more than that it is an object. A
 * wrong type here therefore shows up where a field is read, not at the request.
 */
import type { TunnelQuota } from '#shared/types/tunnels';

/*
 * The answers of the tunnel service, as far as this application reads them. The service is external: any field may
 * be missing or null.
 */

type Maybe<Value> = Value | null | undefined;

export interface AgentRundata {
  readonly agent_id: string;
  readonly account_status?: Maybe<string>;
  readonly agent_type?: Maybe<string>;
  /** `regional_tunnels`: the account may choose the regions of its tunnels. */
  readonly account_features?: Maybe<{ readonly regional_tunnels?: Maybe<boolean> }>;
  readonly tunnels?: Maybe<
    readonly {
      readonly id: string;
      readonly name?: Maybe<string>;
      readonly local_port?: Maybe<number>;
      /**
       * Being `unknown`, this has to be narrowed before a reader can use it as more than a truthy
       * or falsy value.
       */
      readonly disabled?: unknown;
      readonly tunnel_type?: Maybe<string>;
      readonly proto?: Maybe<string>;
    }[]
  >;
}

export interface ListedTunnel {
  readonly id: string;
  readonly name?: Maybe<string>;
  readonly tunnel_type?: Maybe<string>;
  /** "tcp", "udp" or "both". */
  readonly port_type?: Maybe<string>;
  readonly active?: Maybe<boolean>;
  readonly region?: Maybe<string>;
  readonly alloc?: Maybe<{
    /** "allocated" when the tunnel has a public address. */
    readonly status?: Maybe<string>;
    readonly data?: Maybe<{
      readonly static_ip4?: Maybe<string>;
      readonly port_start?: Maybe<number>;
      readonly assigned_domain?: Maybe<string>;
      readonly domain?: Maybe<string>;
      readonly dns_name?: Maybe<string>;
      readonly region?: Maybe<string>;
    }>;
  }>;
  readonly origin?: Maybe<{
    readonly type?: Maybe<string>;
    readonly data?: Maybe<{ readonly agent_id?: Maybe<string>; readonly local_port?: Maybe<number> }>;
  }>;
  readonly disabled_reason?: Maybe<string>;
  readonly expire_notice?: Maybe<{
    readonly disable_at?: Maybe<string>;
    readonly remove_at?: Maybe<string>;
  }>;
}

export interface TunnelList {
  readonly tunnels?: Maybe<readonly ListedTunnel[]>;
  readonly tcp_alloc?: Maybe<TunnelQuota>;
  readonly udp_alloc?: Maybe<TunnelQuota>;
}

/** A row of the newer list, which has other fields for the same tunnels. */
export interface TunnelDetails {
  readonly id: string;
  readonly nethernet_token?: Maybe<string>;
  readonly connect_addresses?: Maybe<
    readonly { readonly type?: Maybe<string>; readonly value?: Maybe<{ readonly address?: Maybe<string> }> }[]
  >;
  readonly public_allocations?: Maybe<
    readonly {
      readonly type?: Maybe<string>;
      readonly details?: Maybe<{
        readonly ip?: Maybe<string>;
        readonly port?: Maybe<number>;
        readonly ip_region?: Maybe<string>;
      }>;
    }[]
  >;
  readonly region_change?: Maybe<{
    readonly state?: Maybe<string>;
    readonly details?: Maybe<{ readonly status?: Maybe<string>; readonly target_region?: Maybe<string> }>;
  }>;
}

/** The operations of the service, with their request bodies and the data of a successful answer. */
export interface PlayitOperations {
  /**
   * A new operation also needs its path in `PATHS`, which compiles only with every key of this
   * interface, and an entry in `READS` if it changes nothing.
   */
  agents_rundata: { readonly body: object; readonly data: AgentRundata };
  tunnels_list: {
    readonly body: { readonly tunnel_id: string | null; readonly agent_id: null };
    readonly data: TunnelList;
  };
  v1_tunnels_list: {
    readonly body: object;
    readonly data: { readonly tunnels?: Maybe<readonly TunnelDetails[]> };
  };
  /**
   * Neither create operation is in `READS`, so the client sends both with `isRepeatable: false`: a
   * repeated request could create a second tunnel.
   */
  tunnels_create: { readonly body: object; readonly data: { readonly id: string } };
  v1_tunnels_create: { readonly body: object; readonly data: { readonly id: string } };
  tunnels_update: {
    readonly body: {
      readonly tunnel_id: string;
      /**
       * The literal type makes any other target a compile error, so this operation can point a
       * tunnel only at the loopback address.
       */
      readonly local_ip: '127.0.0.1';
      readonly local_port: number;
      /**
       * Required along with the port: a caller that only moves the port must also pass the state
       * that the tunnel should keep.
       */
      readonly enabled: boolean;
      readonly agent_id: string | null;
    };
    readonly data: unknown;
  };
  tunnels_rename: {
    readonly body: { readonly tunnel_id: string; readonly name: string };
    readonly data: unknown;
  };
  tunnels_enable: {
    readonly body: { readonly tunnel_id: string; readonly enabled: boolean };
    readonly data: unknown;
  };
  tunnels_delete: { readonly body: { readonly tunnel_id: string }; readonly data: unknown };
  tunnels_region_set: {
    readonly body: {
      readonly tunnel_id: string;
      readonly region: string;
      readonly allow_port_change: boolean;
    };
    readonly data: unknown;
  };
  agents_routing_set: {
    readonly body: {
      readonly agent_id: string;
      readonly routing: { readonly type: 'Automatic' | 'Region'; readonly details: string | null };
      readonly disable_ip6: boolean;
    };
    readonly data: unknown;
  };
  login_guest: { readonly body: object; readonly data: { readonly session_key: string } };
}

/**
 * Comparing `status` with 'success' narrows `data` to the operation's type, which `ask` relies on.
 * `call` returns a refusal as a normal value, but throws for an answer of type 'auth' with one of
 * the `KEY_CODES`.
 */
export type PlayitAnswer<Data> =
  | { readonly status: 'success'; readonly data: Data }
  /** A refusal, with its code somewhere in `data`. */
  | { readonly status: 'fail' | 'error'; readonly data?: unknown };
