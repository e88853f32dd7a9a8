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
  await cloud.query(
    `insert into server_banlist select $1, 'Griefer' || number, 'id' from generate_series(1, 20000) number`,
    [id],
  );
  const rows = await StoredRows.read(client, OWNER);
  const players = new Map(Array.from({ length: 20_000 }, (_, index) => [`Griefer${index + 2}`, 'id']));
  await rows.updateList('server_banlist', id, players);
  const [list] = await cloud.query(
    `select count(*)::int as players, min(minecraft_username) filter (where minecraft_username = 'Griefer1') as removed,
      max(minecraft_username) filter (where minecraft_username = 'Griefer20001') as added from server_banlist`,
  );
  expect(list).toEqual({ players: 20_000, removed: null, added: 'Griefer20001' });
});
