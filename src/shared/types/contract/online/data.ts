import type { CacheSnapshot } from '../../backend-rows';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

export type BackendRow = Readonly<Record<string, unknown>>;

export interface BackendFilter {
  readonly column: string;
  readonly operator: 'eq' | 'neq' | 'gt' | 'gte' | 'lt' | 'lte' | 'like' | 'ilike' | 'in' | 'is';
  readonly value: unknown;
}

export interface SupabaseQuery {
  readonly table: string;
  /** The columns to read; all by default. */
  readonly select?: string | readonly string[];
  readonly filters?: readonly BackendFilter[];
  readonly orderBy?: { readonly column: string; readonly ascending?: boolean };
  readonly limit?: number;
}

export interface BackendFetch {
  readonly query: SupabaseQuery;
}

export interface FetchedRows {
  readonly fetchedEntries: readonly BackendRow[];
  readonly deletedEntries: readonly BackendRow[];
}

export interface SubscriptionOptions {
  /** Whether to wait for a missing server or user id in the filters, instead of ignoring the request. On by default. */
  readonly allowPending?: boolean;
  /** Reads the rows before the request is answered. */
  readonly initialFetch?: boolean;
  /** Reads the rows as soon as live changes arrive. On by default. */
  readonly postSubscribeFetch?: boolean;
  /** Ignored by the host. */
  readonly awaitSubscribe?: boolean;
  /** Stays active while the user is away from the window. */
  readonly isNeverSuspended?: boolean;
}

export interface RealtimeRequest {
  readonly subscriptionId: string;
  readonly table: string;
  readonly filters?: readonly BackendFilter[];
  /** The columns to read; all by default. A change always contains the whole row. */
  readonly select?: readonly string[];
  /** A name of the caller's choice, returned in each `ChannelState`. */
  readonly cacheKey?: string;
  readonly options?: SubscriptionOptions;
}

/** A changed row of the backend. */
export interface BackendChange {
  readonly eventType: 'INSERT' | 'UPDATE' | 'DELETE';
  readonly new?: BackendRow;
  /** The previous values; for a deleted row at least its keys. */
  readonly old?: BackendRow;
}

export interface ChannelState {
  readonly subscriptionId: string;
  /** "pending": changes do not arrive yet, or not at the moment. */
  readonly status: 'pending' | 'active' | 'suspended' | 'removed';
  readonly table?: string;
  readonly filters?: readonly BackendFilter[];
  readonly cacheKey?: string;
  readonly error?: { readonly message: string; readonly name: string };
}

export interface BackendDataRequests {
  FETCH_SUPABASE_WITH_CACHE: Request<[BackendFetch], PlainResult<{ readonly data: FetchedRows }>>;
  SUBSCRIBE_SUPABASE_REALTIME: Request<[RealtimeRequest], PlainResult>;
  UNSUBSCRIBE_SUPABASE_REALTIME: Request<[{ readonly subscriptionId: string }], PlainResult>;
}

export interface BackendDataEvents {
  SUPABASE_CACHE_UPDATED: [CacheSnapshot];
  SUPABASE_REALTIME_UPDATE: [{ readonly subscriptionId: string; readonly payload: BackendChange }];
  SUPABASE_CHANNEL_STATE_UPDATE: [ChannelState];
}

export interface BackendDataPlainRequests {
  /** Live changes are paused while the user is away from the window. */
  APP_IDLE_STATUS: Request<
    [{ readonly idle: boolean }],
    PlainResult<{ readonly suspended: number } | { readonly resumed: number }>
  >;
}
