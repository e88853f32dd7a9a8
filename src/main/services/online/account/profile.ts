/*
 * Reads the signed-in user's id and changes the user's profile. Name, picture and variants are
 * checked or cleaned where needed and then go through changeProfile, which writes the user's row
 * and afterwards the local cache. Preferences take another path, through the web API, and do not
 * touch the cache here.
 */
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { isPng } from '#shared/rules/pictures';
import { usernameFaults } from '#shared/rules/usernames';
import type { CacheUser } from '#shared/types/backend-rows';
import type { BackendRow } from '#shared/types/contract/online/data';
import { askWebApi, requireBackendClient, withSupabaseRetry } from '../backend';
import { contentFilter } from '../content-filter';
import { setUserInCache } from '../mirror';

/**
 * Counts characters of the data URL, not bytes of the image. Base64 uses 4 characters for 3 bytes,
 * so the limit allows a PNG of just under 150,000 bytes.
 */
const MAX_PICTURE_LENGTH = 200_000;

/** The id of the signed-in user. */
export async function ownId(): Promise<string> {
  const { auth } = await requireBackendClient();
  const { data, error } = await auth.getSession();
  if (error) throw error;
  if (!data.session) throw new FailureError('notAuthenticated');
  return data.session.user.id;
}

type Profile = Partial<Pick<CacheUser, 'username' | 'profile_icon' | 'equipped_variants'>>;

async function changeProfile(change: Profile): Promise<BackendRow> {
  const [client, id] = await Promise.all([requireBackendClient(), ownId()]);
  const { data } = await withSupabaseRetry(() =>
    client.from('users').update(change).eq('id', id).select().maybeSingle<BackendRow>(),
  );
  if (!data) throw new FailureError('notAuthenticated'); // the backend has changed nothing
  // Runs only after the backend has returned the changed row, so a refused change never shows up
  // in the cache.
  setUserInCache({ id, ...change });
  return data;
}

/** Changes the user name. Banned words in it are masked. */
export async function changeUsername(name: string): Promise<BackendRow> {
  // Masking comes before the check, so the rules apply to the name that would be stored.
  const username = contentFilter.sanitizeUsername(name.trim());
  if (usernameFaults(username).length > 0) throw new FailureError('usernameUnfit');
  return changeProfile({ username }).catch((error) => {
    // 23505 is PostgreSQL's code for a violated unique constraint. Other errors pass through
    // unchanged.
    throw codeOf(error) === '23505'
      ? new FailureError('usernameTaken', { username }, { cause: error })
      : error;
  });
}

/** Stores the picture, a data URL. Null removes it. */
export async function changePicture(picture: string | null | undefined): Promise<BackendRow> {
  if (picture && !isPng(picture)) throw new FailureError('pictureNotAnImage');
  if (picture && picture.length > MAX_PICTURE_LENGTH) throw new FailureError('pictureTooLarge');
  // An empty string skips both checks above and is stored as null, so it removes the picture too.
  return changeProfile({ profile_icon: picture || null });
}

export const changeVariants = (variants: readonly string[]): Promise<BackendRow> =>
  changeProfile({ equipped_variants: variants });

export async function changePreferences(preferences: object): Promise<BackendRow> {
  const what = 'CLOUD_UPDATE_USER_PREFERENCES';
  const answer = await askWebApi('/api/user/preferences', { method: 'PATCH', body: preferences, what });
  // An answer that is not an object becomes an empty row, so callers can read fields without a
  // null check.
  return typeof answer === 'object' && answer !== null ? { ...answer } : {};
}
