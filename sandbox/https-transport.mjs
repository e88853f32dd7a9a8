// Redirects https requests to stand-ins on loopback, below all checks of the application. Load it into a Node process
// through NODE_OPTIONS; SANDBOX_HOSTS maps addresses to stand-ins.
import { Agent, setGlobalDispatcher } from 'undici';

const redirect = (origin) =>
  JSON.parse(process.env.SANDBOX_HOSTS ?? '{}')[String(origin).replace(/\/$/, '')] ?? origin;

setGlobalDispatcher(
  new Agent().compose((dispatch) => (options, handler) => {
    return dispatch({ ...options, origin: redirect(options.origin) }, handler);
  }),
);
