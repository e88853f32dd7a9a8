import type { SupabaseClient } from '@supabase/supabase-js';
import { FailureError } from '#node/failure';
import type { LinkedMcAccount, McAccount } from '#shared/types/contract/game/accounts';
import { askWebApi, backendClient, withSupabaseRetry } from '../../online/backend';
import { setUserInCache } from '../../online/mirror';
import { extractMinecraftJwtXuid } from './session';

/** Whoever is signed in to the application, and the backend that knows them. */
interface Member {
  readonly client: SupabaseClient;
  readonly userId: string;
}

/** For each call on the backend or the web interface. */
const PATIENCE_MS = 10_000;

async function member(): Promise<Member | undefined> {
  const client = await backendClient();
  const { data } = (await client?.auth.getSession()) ?? {};
  return client && data?.session ? { client, userId: data.session.user.id } : undefined;
}

async function signedInMember(): Promise<Member> {
  const found = await member();
  if (!found) throw new FailureError('notSignedIn');
  return found;
}

/** Which player the user is. The mirror follows at once, before the backend tells of the change. */
function noteIdentity(userId: string, mojang_uuid: string | null, mojang_xuid: string | null): void {
  setUserInCache({ id: userId, mojang_uuid, mojang_xuid });
}

async function linkAs(
  { client, userId }: Member,
  { uuid, name }: Pick<McAccount, 'uuid' | 'name'>,
  accessToken = '',
): Promise<void> {
  const { data: known } = await withSupabaseRetry(() =>
    client.from('mc_accounts').select('mc_username,xuid').eq('uuid', uuid).maybeSingle<LinkedMcAccount>(),
  );
  const fromToken = extractMinecraftJwtXuid(accessToken).trim();
  const stored = known?.xuid?.trim() ?? '';
  const xuid = fromToken || (/^\d{5,32}$/.test(stored) ? stored : '');
  if (!xuid) throw new FailureError('xboxNumberMissing');
  const mc_username = name.trim() || known?.mc_username?.trim() || uuid;
  await withSupabaseRetry(() =>
    client
      .from('mc_accounts')
      .upsert({ uuid, mc_username, ...(fromToken && { xuid }) }, { onConflict: 'uuid' }),
  );
  const link = { mc_account_id: uuid, vezorivarive_account_id: userId };
  // Two links at once, or a try whose answer was lost, make one row.
  await withSupabaseRetry(() => client.from('user_mc_accounts').upsert(link, { ignoreDuplicates: true }));
  await askWebApi('/api/supabase/set_minecraft_account', {
    method: 'POST',
    body: { mojang_uuid: uuid, mojang_xuid: xuid },
    timeoutMs: PATIENCE_MS,
    what: 'Linking the Minecraft account',
  });
  noteIdentity(userId, uuid, xuid);
}

/** Says at the backend that the user is this player. Without somebody signed in, there is nothing to say. */
export async function linkMinecraftAccountToVezorIvarive(
  account: McAccount,
  accessToken: string | undefined,
): Promise<void> {
  const found = await member();
  if (found) await linkAs(found, account, accessToken);
}

export async function unlinkMinecraftAccount(accountId: string): Promise<void> {
  const found = await member();
  if (!found) return;
  const { client, userId } = found;
  const link = { mc_account_id: accountId, vezorivarive_account_id: userId };
  await withSupabaseRetry(() => client.from('user_mc_accounts').delete().match(link));
  await clearIdentity(found, accountId);
}

/** Without an account given, whichever it is. */
async function clearIdentity({ client, userId }: Member, accountId?: string): Promise<void> {
  const nobody = { mojang_uuid: null, mojang_xuid: null, updated_at: new Date().toISOString() };
  const { data } = await withSupabaseRetry(() => {
    const change = client.from('users').update(nobody).eq('id', userId);
    // Others may have written it without dashes.
    const forms = accountId && [accountId, accountId.replaceAll('-', '')];
    return (forms ? change.in('mojang_uuid', forms) : change).select('id');
  });
  if (data?.length) noteIdentity(userId, null, null);
}

export const clearSelection = async (): Promise<void> => clearIdentity(await signedInMember());

/** The accounts that the user has linked, on whichever computer. */
export async function linkedAccounts(): Promise<readonly LinkedMcAccount[]> {
  const { client, userId } = await signedInMember();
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

/** Makes one of the linked accounts the one that the user is. */
export async function selectLinked(given: string): Promise<void> {
  const uuid = given.trim();
  if (!uuid) throw new FailureError('minecraftIdMissing');
  const found = await signedInMember();
  const { data } = await withSupabaseRetry(() =>
    found.client
      .from('user_mc_accounts')
      .select('mc_account_id')
      .match({ mc_account_id: uuid, vezorivarive_account_id: found.userId }),
  );
  if (!data?.length) throw new FailureError('minecraftAccountNotLinked');
  await linkAs(found, { uuid, name: '' });
}

/** The same for the account with which the user plays here. */
export async function linkActive(active: McAccount | undefined, accessToken?: string): Promise<void> {
  const found = await signedInMember();
  if (!active) throw new FailureError('noMinecraftAccount');
  await linkAs(found, active, accessToken);
}
