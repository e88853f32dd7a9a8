/*
 * Checks that a stored player list with no room left still accepts a swap of one player for
 * another. Direct queries fill the sandbox backend, while the change itself goes through the
 * signed-in client.
 */
import type { SupabaseClient } from '@supabase/supabase-js';
import { expect, it } from 'vitest';
import { HostedBackend, userIdOf } from '../../../../../sandbox/backend';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { setUpHost } from '../../../testing/host';

const OWNER = userIdOf('mara@example.org');

it('replaces a player in a list that is full', async ({ onTestFinished }) => {
  const cloud = new HostedBackend();
  const { leave } = await setUpHost(cloud, webApi(undefined, cloud));
  onTestFinished(leave);
  const { StoredRows } = await import('./stored-rows');
  const { backendClient } = await import('../backend');
  const client = (await backendClient()) as SupabaseClient;
  await client.auth.signInWithPassword({ email: 'mara@example.org', password: '-' });
  const [server] = await cloud.query<{ readonly id: string }>(
    `insert into servers (server_name, owner) values ('Cove', $1) returning id`,
    [OWNER],
  );
  const id = server?.id ?? '';
  await cloud.query(`insert into server_banlist values ($1, 'Tom', '1')`, [id]);
  // Must come before the bulk insert: the copy in memory then holds only Tom, so the update adds
  // Ann and removes Tom alone.
  const rows = await StoredRows.read(client, OWNER);
  // Numbers 2 to 20000 give 19,999 rows, so 20,000 with Tom.
  await cloud.query(
    `insert into server_banlist select $1, 'Player ' || number, '2' from generate_series(2, 20000) number`,
    [id],
  );
  await rows.updateList('server_banlist', id, new Map([['Ann', '3']]));
  // Skips the bulk rows, which share the id '2'. Tom would show up here if his removal failed.
  const names = await cloud.query(
    `select minecraft_username as name from server_banlist where minecraft_id <> '2'`,
  );
  expect(names).toEqual([{ name: 'Ann' }]);
});
