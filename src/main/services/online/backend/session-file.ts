import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';

type Members = Readonly<Record<string, unknown>>;

const isMembers = (value: unknown): value is Members =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** What the backend's client stores of a sign-in, as far as it is of use without the client. */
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

/** Under a name with this end, the client stores the secret of the sign-in that was begun last. */
const SECRET = '-code-verifier';
/** Where they all are, the newest first: a mailed link and the page of another service may be open side by side. */
const BEGUN = 'begun-sign-ins';
/** Whoever has asked for more mails than this uses one of the last. */
const MOST_BEGUN = 5;

interface Begun {
  readonly key: string;
  readonly secret: string;
}

function begunIn({ [BEGUN]: begun }: Members): readonly Begun[] {
  return Array.isArray(begun) ? begun : [];
}

/**
 * Where the backend's client keeps the sign-in between two runs, in the form it asks for. What goes wrong with the
 * file ends no sign-in: the user only has to sign in again after the next start.
 */
export class SessionFile {
  readonly #file: JsonFile<Members>;

  constructor(path: string) {
    this.#file = new JsonFile(path, {
      parse: (read) => (isMembers(read) ? read : undefined),
      initial: () => ({}),
      // Whoever reads it is signed in as the user.
      mode: 0o600,
    });
  }

  async getItem(key: string): Promise<string | null> {
    const members = await this.#file.read().catch((): Members => ({}));
    const value = members[key];
    return typeof value === 'string' ? value : null;
  }

  setItem(key: string, value: string): Promise<void> {
    return this.#store(
      this.#file.update((members) => {
        if (!key.endsWith(SECRET)) return { ...members, [key]: value };
        const others = begunIn(members).filter(({ secret }) => secret !== value);
        const begun = [{ key, secret: value }, ...others].slice(0, MOST_BEGUN);
        return { ...members, [key]: value, [BEGUN]: begun };
      }),
    );
  }

  removeItem(key: string): Promise<void> {
    return this.#store(this.#file.update(({ [key]: _removed, ...others }) => others));
  }

  /**
   * Has the client finish a sign-in with the secret of each that was begun here, until one fits. The client itself knows
   * only the last, and forgets it with every attempt.
   */
  async withEachSecret<Answer>(
    finish: () => Promise<Answer>,
    fits: (answer: Answer) => boolean,
  ): Promise<Answer> {
    const begun = begunIn(await this.#file.read().catch((): Members => ({})));
    for (const { key, secret } of begun) {
      await this.#store(this.#file.update((members) => ({ ...members, [key]: secret })));
      const answer = await finish();
      if (fits(answer)) return answer;
    }
    return finish();
  }

  async session(): Promise<StoredSession | undefined> {
    const members = await this.#file.read().catch((): Members => ({}));
    // Beside it lie the secrets of sign-ins that were begun.
    return Object.values(members).map(sessionIn).find(Boolean);
  }

  /** Fails when the sign-in is still there: the next start would take it up again. */
  clear(): Promise<void> {
    return this.#file.write({});
  }

  async #store(writing: Promise<unknown>): Promise<void> {
    try {
      await writing;
    } catch (error) {
      console.warn('[supabaseService] The sign-in cannot be stored:', messageOf(error));
    }
  }
}
