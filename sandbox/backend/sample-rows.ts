/*
 * Fills a backend with three users, three public servers and the installations that make some of
 * them appear online. The accounts come first because the later statements refer to their ids, and
 * the installations come last because they are derived from the servers. Running it again keeps
 * existing rows, through the conflict clauses and the check for an empty username.
 */
import { type HostedBackend, userIdOf } from '.';

const PEOPLE = ['Ilja', 'Mara', 'Oleg'] as const;

const SERVERS = [
  { owner: 'Ilja', name: 'Lantern Cove', type: 'paper', version: '1.21.4', status: 'online', players: 3 },
  { owner: 'Ilja', name: 'Quiet Hills', type: 'vanilla', version: '1.20.1', status: 'offline', players: 0 },
  { owner: 'Oleg', name: 'Redstone Yard', type: 'fabric', version: '1.21.4', status: 'online', players: 0 },
] as const;

/** Adds sample users and public servers for trying the application alone. Returns the mail addresses for signing in. */
export async function addSampleRows(cloud: HostedBackend): Promise<readonly string[]> {
  const emails = PEOPLE.map((name) => `${name.toLowerCase()}@example.org`);
  for (const [index, email] of emails.entries()) {
    await cloud.accounts.open(email);
    await cloud.query('update users set username = $1 where id = $2 and username is null', [
      PEOPLE[index],
      userIdOf(email),
    ]);
  }
  for (const { owner, name, type, version, status, players } of SERVERS) {
    // The id is derived from the server's name, so a repeated run meets the same key and inserts
    // nothing.
    await cloud.query(
      `insert into servers (id, owner, server_name, server_type, version, status, online_player_count,
        max_players, online_mode, whitelist_enabled, visibility, server_url, last_online)
      values ($1, $2, $3, $4, $5, $6, $7, 20, true, false, 'public', '127.0.0.1', now())
      on conflict do nothing`,
      [userIdOf(name), userIdOf(`${owner.toLowerCase()}@example.org`), name, type, version, status, players],
    );
  }
  // The online servers need an installation that is always online.
  await cloud.query(`insert into user_instances (user_id, install_id, last_seen, server_ids)
    select owner, 'sample', 'infinity', array_agg(id) from servers where status = 'online' group by owner
    on conflict do nothing`);
  // In the sample data Ilja and Oleg each own an online server and become online; Mara owns none
  // and is left unchanged.
  await cloud.query(`update users set status = 'online'
    where id in (select user_id from user_instances where install_id = 'sample')`);
  return emails;
}
