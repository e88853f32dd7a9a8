import { userIdOf } from './accounts';
import type { HostedBackend } from './index';

/** Adds a world without files for a group of users, and returns its id. The first user is the owner. */
export async function addSharedWorld(cloud: HostedBackend, ...emails: readonly string[]): Promise<string> {
  const [owner = ''] = emails;
  for (const email of emails) await cloud.accounts.open(email);
  const [row] = await cloud.query<{ readonly id: string }>(
    `insert into servers (server_name, owner) values ('Cove', $1) returning id`,
    [userIdOf(owner)],
  );
  const id = row?.id ?? '';
  await cloud.query('insert into multihost_servers (id) values ($1)', [id]);
  for (const email of emails) {
    const role = email === owner ? 'owner' : 'member';
    await cloud.query('insert into multihost_server_users values ($1, $2, $3)', [id, userIdOf(email), role]);
  }
  return id;
}
