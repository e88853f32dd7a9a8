import { StandIn } from '../frame';

/** What the application asks to learn whether the machine is online. */
export const connectivity = () =>
  new StandIn(
    'connectivity',
    { 'GET /generate_204': { status: 204 }, 'GET /cdn-cgi/trace': { body: 'ip=127.0.0.1\n' } },
    (url) => ({ connectivityProbes: [`${url}/generate_204`, `${url}/cdn-cgi/trace`] }),
  );
