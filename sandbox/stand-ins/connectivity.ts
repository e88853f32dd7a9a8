import { StandIn } from '../stand-in';

/** The addresses that the application uses to check whether the computer is online. */
export const connectivity = () =>
  new StandIn(
    'connectivity',
    { 'GET /generate_204': { status: 204 }, 'GET /cdn-cgi/trace': { body: 'ip=127.0.0.1\n' } },
    (url) => ({ connectivityProbes: [`${url}/generate_204`, `${url}/cdn-cgi/trace`] }),
  );
