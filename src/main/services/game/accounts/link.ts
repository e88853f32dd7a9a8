import type { SupabaseClient } from '@supabase/supabase-js';
import { FailureError } from '#node/failure';
import type { LinkedMcAccount, McAccount } from '#shared/types/contract/game/accounts';
import { askWebApi, backendClient, withSupabaseRetry } from '../../online/backend';
import { setUserInCache } from '../../online/mirror';
import { extractMinecraftJwtXuid } from './session';

/** The user who is signed in to the application, with the backend's client. */
interface SignedInUser {
  readonly client: SupabaseClient;
  readonly userId: string;
}

/** The time limit for each call to the backend or the web API. */
const TIMEOUT_MS = 10_000;

async function getSignedInUser(): Promise<SignedInUser | undefined> {
  const client = await backendClient();
  const { data } = (await client?.auth.getSession()) ?? {};
  return client && data?.session ? { client, userId: data.session.user.id } : undefined;
}

async function requireSignedInUser(): Promise<SignedInUser> {
  const user = await getSignedInUser();
  if (!user) throw new FailureError('notSignedIn');
  return user;
}

/** Updates the user's player ids in the mirror, before the backend reports the change. */
function updateIdentity(userId: string, mojang_uuid: string | null, mojang_xuid: string | null): void {
  setUserInCache({ id: userId, mojang_uuid, mojang_xuid });
}

async function linkAs(
  { client, userId }: SignedInUser,
  { uuid, name }: Pick<McAccount, 'uuid' | 'name'>,
  accessToken = '',
): Promise<void> {
  const { data: linked } = await withSupabaseRetry(() =>
    client.from('mc_accounts').select('mc_username,xuid').eq('uuid', uuid).maybeSingle<LinkedMcAccount>(),
  );
  const fromToken = extractMinecraftJwtXuid(accessToken).trim();
  const stored = linked?.xuid?.trim() ?? '';
  const xuid = fromToken || (/^\d{5,32}$/.test(stored) ? stored : '');
  if (!xuid) throw new FailureError('xboxNumberMissing');
  const mc_username = name.trim() || linked?.mc_username?.trim() || uuid;
  await withSupabaseRetry(() =>
    client
      .from('mc_accounts')
      .upsert({ uuid, mc_username, ...(fromToken && { xuid }) }, { onConflict: 'uuid' }),
  );
  const link = { mc_account_id: uuid, vezorivarive_account_id: userId };
  // Simultaneous links and repeated attempts result in a single row.
  await withSupabaseRetry(() => client.from('user_mc_accounts').upsert(link, { ignoreDuplicates: true }));
  await askWebApi('/api/supabase/set_minecraft_account', {
    method: 'POST',
    body: { mojang_uuid: uuid, mojang_xuid: xuid },
    timeoutMs: TIMEOUT_MS,
    what: 'Linking the Minecraft account',
  });
  updateIdentity(userId, uuid, xuid);
}

/** Links a Minecraft account to the signed-in user. Does nothing when no user is signed in. */
export async function linkMinecraftAccountToVezorIvarive(
  account: McAccount,
  accessToken: string | undefined,
): Promise<void> {
  const user = await getSignedInUser();
  if (user) await linkAs(user, account, accessToken);
}

export async function unlinkMinecraftAccount(accountId: string): Promise<void> {
  const user = await getSignedInUser();
  if (!user) return;
  const { client, userId } = user;
  const link = { mc_account_id: accountId, vezorivarive_account_id: userId };
  await withSupabaseRetry(() => client.from('user_mc_accounts').delete().match(link));
  await clearIdentity(user, accountId);
}

/** Removes the user's current player. With an account id, only if that account is the current player. */
async function clearIdentity({ client, userId }: SignedInUser, accountId?: string): Promise<void> {
  const noPlayer = { mojang_uuid: null, mojang_xuid: null, updated_at: new Date().toISOString() };
  const { data } = await withSupabaseRetry(() => {
    const change = client.from('users').update(noPlayer).eq('id', userId);
    // The id may have been stored without dashes.
    const forms = accountId && [accountId, accountId.replaceAll('-', '')];
    return (forms ? change.in('mojang_uuid', forms) : change).select('id');
  });
  if (data?.length) updateIdentity(userId, null, null);
}

export const clearSelection = async (): Promise<void> => clearIdentity(await requireSignedInUser());

/** All Minecraft accounts that the user has linked, on any computer. */
export async function linkedAccounts(): Promise<readonly LinkedMcAccount[]> {
  const { client, userId } = await requireSignedInUser();
  const { data: links } = await withSupabaseRetry(() =>
    client.from('user_mc_accounts').select('mc_account_id').eq('vezorivarive_account_id', userId),
  );
  const ids = (links ?? []).map(({ mc_account_id }) => String(mc_account_id));
  if (ids.length === 0) return [];
  const { data } = await withSupabaseRetry(() =>
    client.from('mc_accounts').select('uuid,mc_username,xuid').in('uuid', ids),
  );
  return data ?? [];
}

/** Makes a linked account the user's current player. */
export async function selectLinked(given: string): Promise<void> {
  const uuid = given.trim();
  if (!uuid) throw new FailureError('minecraftIdMissing');
  const user = await requireSignedInUser();
  const { data } = await withSupabaseRetry(() =>
    user.client
      .from('user_mc_accounts')
      .select('mc_account_id')
      .match({ mc_account_id: uuid, vezorivarive_account_id: user.userId }),
  );
  if (!data?.length) throw new FailureError('minecraftAccountNotLinked');
  await linkAs(user, { uuid, name: '' });
}

/** Makes the active Minecraft account on this computer the user's current player. */
export async function linkActive(active: McAccount | undefined, accessToken?: string): Promise<void> {
  const user = await requireSignedInUser();
  if (!active) throw new FailureError('noMinecraftAccount');
  await linkAs(user, active, accessToken);
}
