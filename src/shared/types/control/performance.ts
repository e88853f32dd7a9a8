/*
 * Types the two ways to read a server's performance points: a request for a history of a chosen
 * length, and a stream told apart by `type`.
 */
import type { PerformancePoint } from '../contract/servers/live';
import type { Route } from './route';

/** The length of a history. */
export type PerformanceScale = '5m' | '30m' | '1h' | '4h';

export interface PerformanceRoutes {
  'GET /performance': Route<
    {
      /**
       * Present even when the query names no scale, so the caller can tell which length `history`
       * has.
       */
      readonly scale: PerformanceScale;
      readonly latest: PerformancePoint | null;
      readonly history: readonly PerformancePoint[];
    },
    undefined,
    { readonly scale?: PerformanceScale }
  >;
}

export interface PerformanceStreams {
  /** Starts with the measurements of the current run. */
  '/performance/stream':
    | { readonly type: 'history'; readonly history: readonly PerformancePoint[] }
    | { readonly type: 'update'; readonly point: PerformancePoint };
}
