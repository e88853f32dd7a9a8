import { Accounts } from '../backend/accounts';
import { StandIn } from '../stand-in';

/**
 * The hosted backend, limited to sign-in and its renewal. It accepts any password. `HostedBackend` has real rows,
 * access rules and live changes.
 */
export function backend() {
  const accounts = new Accounts();
  /** Rows by table name. Tests add the rows that they need. */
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
