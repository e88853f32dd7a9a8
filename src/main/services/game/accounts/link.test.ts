import type { SupabaseClient } from '@supabase/supabase-js';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { HostedBackend, userIdOf } from '../../../../../sandbox/backend';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { setUpHost } from '../../../testing/host';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const MARA = 'mara@example.org';
const OWEN = 'owen@example.org';
const PLAYER = {
  accountId: '01234567-89ab-cdef-0123-456789abcdef',
  uuid: '01234567-89ab-cdef-0123-456789abcdef',
  name: 'Mara',
  lastUsedAt: 1,
};
const tokenWith = (xuid: string) => `a.${Buffer.from(JSON.stringify({ xuid })).toString('base64url')}.`;

const cloud = new HostedBackend();
const site = webApi(undefined, cloud);
let link: typeof import('./link');
let client: SupabaseClient;

async function signIn(email: string): Promise<void> {
  const { access_token, refresh_token } = await cloud.accounts.open(email);
  const { error } = await client.auth.setSession({ access_token, refresh_token });
  if (error) throw error;
}

beforeAll(async () => {
  const { leave } = await setUpHost(cloud, site);
  link = await import('./link');
  const { backendClient } = await import('../../online/backend');
  client = (await backendClient()) as SupabaseClient;
  return leave;
});
afterAll(() => client.auth.signOut());

const identityOf = async (email: string) =>
  (await cloud.query('select mojang_uuid, mojang_xuid from users where id = $1', [userIdOf(email)]))[0];
const nobody = { mojang_uuid: null, mojang_xuid: null };

it("links a player to the user's account, and unlinks the player again", async () => {
  await link.linkMinecraftAccountToVezorIvarive(PLAYER, tokenWith('2535400000000001')); // no user is signed in
  await expect(link.linkActive(PLAYER)).rejects.toThrow('Not signed in');

  await signIn(MARA);
  await expect(link.linkActive(PLAYER)).rejects.toThrow('Missing Minecraft XUID');
  expect(await cloud.query('select * from mc_accounts')).toEqual([]);
  const player = { uuid: PLAYER.uuid, mc_username: 'Mara', xuid: '2535400000000001' };
  const identity = { mojang_uuid: PLAYER.uuid, mojang_xuid: player.xuid };
  await Promise.all([1, 2].map(() => link.linkActive(PLAYER, tokenWith(player.xuid))));
  expect(await link.linkedAccounts()).toEqual([player]);
  expect(await identityOf(MARA)).toEqual(identity);

  await link.clearSelection();
  expect(await identityOf(MARA)).toEqual(nobody);
  await expect(link.selectLinked('01234567-0000-0000-0000-456789abcdef')).rejects.toThrow('not linked');
  await link.selectLinked(` ${PLAYER.uuid} `);
  expect(await identityOf(MARA)).toEqual(identity);
  expect(await link.linkedAccounts()).toEqual([player]);

  // Other users can neither read nor change the rows.
  await signIn(OWEN);
  expect(await link.linkedAccounts()).toEqual([]);
  const theft = client.from('mc_accounts').update({ mc_username: 'Owen' }).eq('uuid', PLAYER.uuid);
  await theft.throwOnError();
  const forged = { mc_account_id: PLAYER.uuid, vezorivarive_account_id: userIdOf(MARA) };
  expect((await client.from('user_mc_accounts').insert(forged)).error?.code).toBe('42501');
  await link.unlinkMinecraftAccount(PLAYER.uuid);

  await signIn(MARA);
  expect(await link.linkedAccounts()).toEqual([player]);
  await link.unlinkMinecraftAccount('01234567-0000-0000-0000-456789abcdef');
  expect(await identityOf(MARA)).toEqual(identity);
  const plain = PLAYER.uuid.replaceAll('-', '');
  await cloud.query('update users set mojang_uuid = $1 where id = $2', [plain, userIdOf(MARA)]);
  await link.unlinkMinecraftAccount(PLAYER.uuid);
  expect(await identityOf(MARA)).toEqual(nobody);
  expect(await link.linkedAccounts()).toEqual([]);
});
