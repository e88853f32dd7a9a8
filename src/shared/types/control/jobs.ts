import type { Stage } from '#shared/texts/stages';
import type { PrepareRequest } from '../prepare-request';
import type { ControlRefusal, Route } from './route';

/** A stage that was reached, or how the job ended. */
export type JobEvent =
  /** In English, and as the window puts it into words. */
  { readonly stage: string; readonly phrase: Stage } | { readonly done: true } | ControlRefusal;

/** Both fill the folder of a server; a creation also tells its beginning and its success as stages. */
export interface JobRoutes {
  'POST /prepare': Route<{ readonly jobId: string }, PrepareRequest>;
  'POST /create': Route<{ readonly jobId: string }, PrepareRequest>;
  'GET /prepare/:jobId/status': Route<{
    readonly done: boolean;
    readonly error: string | null;
    readonly events: readonly string[];
  }>;
}

/** Event streams: everything from the first stage to the end, as it happens. */
export interface JobStreams {
  '/prepare/:jobId/stream': JobEvent;
  '/create/:jobId/stream': JobEvent;
}
