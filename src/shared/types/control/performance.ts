import type { PerformancePoint } from '../contract/servers/live';
import type { Route } from './route';

/** How far a history reaches back. */
export type PerformanceScale = '5m' | '30m' | '1h' | '4h';

export interface PerformanceRoutes {
  'GET /performance': Route<
    {
      readonly scale: PerformanceScale;
      readonly latest: PerformancePoint | null;
      readonly history: readonly PerformancePoint[];
    },
    undefined,
    { readonly scale?: PerformanceScale }
  >;
}

export interface PerformanceStreams {
  /** What was measured of the run so far comes first, if there is any. */
  '/performance/stream':
    | { readonly type: 'history'; readonly history: readonly PerformancePoint[] }
    | { readonly type: 'update'; readonly point: PerformancePoint };
}
