import { Accounts } from '../backend/accounts';
import { StandIn } from '../frame';

/**
 * The hosted backend, as far as it signs users in and keeps them signed in. It takes any password. For its real rows,
 * row rules and live changes there is `HostedBackend`.
 */
export function backend() {
  const accounts = new Accounts();
  /** What stands in its tables, by their names. A test puts in what it needs. */
  const tables: Record<string, readonly object[]> = {};

  const standIn = new StandIn(
    'backend',
    {
      ...accounts.routes(),
      'POST /rest/v1/:table': { status: 201 },
      'DELETE /rest/v1/:table': { status: 204 },
      'GET /rest/v1/geyser_supported_versions': { json: [{ supported: ' 1.20.5-1.21.11, 26.1 ' }] },
      'GET /rest/v1/:table': (_request, { table = '' }) => ({ json: tables[table] ?? [] }),
    },
    (url) => ({ backend: { url, anonymousKey: 'sandbox' } }),
  );
  return Object.assign(standIn, { sessions: accounts.sessions, tables });
}
