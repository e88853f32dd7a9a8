import type { Stage } from '#shared/texts/stages';
import type { PrepareRequest } from '../prepare-request';
import type { ControlRefusal, Route } from './route';

/** A stage or the result of a job. */
export type JobEvent =
  /** In English, and as a code for translation. */
  { readonly stage: string; readonly phrase: Stage } | { readonly done: true } | ControlRefusal;

/** Both fill the folder of a server; a creation also reports its beginning and its success as stages. */
export interface JobRoutes {
  'POST /prepare': Route<{ readonly jobId: string }, PrepareRequest>;
  'POST /create': Route<{ readonly jobId: string }, PrepareRequest>;
  'GET /prepare/:jobId/status': Route<{
    readonly done: boolean;
    readonly error: string | null;
    readonly events: readonly string[];
  }>;
}

/** Event streams with all events from the first stage to the end. */
export interface JobStreams {
  '/prepare/:jobId/stream': JobEvent;
  '/create/:jobId/stream': JobEvent;
}
