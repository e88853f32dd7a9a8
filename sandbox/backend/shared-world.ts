import { userIdOf } from './accounts';
import type { HostedBackend } from './index';

/** Adds a world without files that its owner shares with the members, and returns its id. */
export async function addSharedWorld(
  cloud: HostedBackend,
  owner: string,
  ...members: readonly string[]
): Promise<string> {
  const emails = [owner, ...members];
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
