import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';

type Entries = Readonly<Record<string, unknown>>;

const isEntries = (value: unknown): value is Entries =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The parts of the client's stored session that are useful without the client. */
export interface StoredSession {
  readonly access_token: string;
  readonly user: { readonly id: string; readonly email?: string };
}

function sessionIn(text: unknown): StoredSession | undefined {
  try {
    const { access_token, refresh_token, user } = Object(typeof text === 'string' ? JSON.parse(text) : text);
    if (!access_token || !refresh_token || typeof user?.id !== 'string') return undefined;
    return { access_token, user: { id: user.id, ...(user.email && { email: user.email }) } };
  } catch {
    return undefined;
  }
}

/**
 * The client stores the secret of the latest sign-in, its PKCE code verifier, under a key with this ending. Without the
 * secret, the code in a sign-in link is useless.
 */
const SECRET_SUFFIX = '-code-verifier';
/** The key of all unfinished sign-ins, newest first: the user may have several links and pages open. */
const UNFINISHED_SIGN_INS = 'begun-sign-ins';
/** More than enough for a user who requests several e-mails. */
const MAX_UNFINISHED = 5;

interface UnfinishedSignIn {
  readonly key: string;
  readonly secret: string;
}

function getUnfinishedSignIns({ [UNFINISHED_SIGN_INS]: stored }: Entries): readonly UnfinishedSignIn[] {
  return Array.isArray(stored) ? stored : [];
}

/**
 * The storage of the backend's client for the session. Errors of the file never end a session: after the
 * next start, the user may only have to sign in again.
 */
export class SessionFile {
  readonly #file: JsonFile<Entries>;

  constructor(path: string) {
    this.#file = new JsonFile(path, {
      parse: (read) => (isEntries(read) ? read : undefined),
      initial: () => ({}),
      // Owner only: the file grants access to the user's account.
      mode: 0o600,
    });
  }

  async getItem(key: string): Promise<string | null> {
    const entries = await this.#file.read().catch((): Entries => ({}));
    const value = entries[key];
    return typeof value === 'string' ? value : null;
  }

  setItem(key: string, value: string): Promise<void> {
    return this.#store(
      this.#file.update((entries) => {
        if (!key.endsWith(SECRET_SUFFIX)) return { ...entries, [key]: value };
        const others = getUnfinishedSignIns(entries).filter(({ secret }) => secret !== value);
        const unfinished = [{ key, secret: value }, ...others].slice(0, MAX_UNFINISHED);
        return { ...entries, [key]: value, [UNFINISHED_SIGN_INS]: unfinished };
      }),
    );
  }

  removeItem(key: string): Promise<void> {
    return this.#store(this.#file.update(({ [key]: _removed, ...others }) => others));
  }

  /**
   * Calls `finish` with each stored secret in turn, until one fits. The client itself keeps only the latest
   * secret, and deletes it after each attempt.
   */
  async withEachSecret<Answer>(
    finish: () => Promise<Answer>,
    fits: (answer: Answer) => boolean,
  ): Promise<Answer> {
    const unfinished = getUnfinishedSignIns(await this.#file.read().catch((): Entries => ({})));
    for (const { key, secret } of unfinished) {
      await this.#store(this.#file.update((entries) => ({ ...entries, [key]: secret })));
      const answer = await finish();
      if (fits(answer)) return answer;
    }
    return finish();
  }

  async session(): Promise<StoredSession | undefined> {
    const entries = await this.#file.read().catch((): Entries => ({}));
    // The file also contains the secrets of unfinished sign-ins.
    return Object.values(entries).map(sessionIn).find(Boolean);
  }

  /** Throws if the session could not be deleted, because the next start would use it again. */
  clear(): Promise<void> {
    return this.#file.write({});
  }

  async #store(writing: Promise<unknown>): Promise<void> {
    try {
      await writing;
    } catch (error) {
      console.warn('[supabaseService] Could not store the session:', messageOf(error));
    }
  }
}
