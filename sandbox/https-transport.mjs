// Leads requests for https addresses to stand-ins on loopback, below everything that the application checks. A Node
// process loads it through NODE_OPTIONS; SANDBOX_HOSTS says which address leads where.
import { Agent, setGlobalDispatcher } from 'undici';

const lead = (origin) =>
  JSON.parse(process.env.SANDBOX_HOSTS ?? '{}')[String(origin).replace(/\/$/, '')] ?? origin;

setGlobalDispatcher(
  new Agent().compose((dispatch) => (options, handler) => {
    return dispatch({ ...options, origin: lead(options.origin) }, handler);
  }),
);
