import { abortable } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { JsonFile } from '#node/json-file';
import { SerialQueue } from '#node/serial-queue';
import { SingleFlight } from '#node/single-flight';
import { FAILURES, type Failure } from '#shared/texts/failures';
import { wordPhrase } from '#shared/texts/phrase';
import type { McAccount, McAccounts, McAccountsState } from '#shared/types/contract/game/accounts';
import { type StoredAccount, type StoredAccounts, upsertAccount } from './accounts-file';
import { type MinecraftSignIn, type SignedIn, SignInOver } from './microsoft';
import type { Secrets } from './secrets';
import { type LaunchSession, type MinecraftSession, normalizeUuid } from './session';

const NOT_KEPT = new FailureError('minecraftSignInNotKept').failure;

/** A session that is no older is used again without asking Microsoft. */
const SESSION_CACHE_TTL_MS = 5 * 60 * 1000;

interface AccountParts {
  readonly file: JsonFile<StoredAccounts>;
  readonly secrets: Secrets;
  readonly signIn: Pick<MinecraftSignIn, 'renew'>;
  readonly tell: (state: McAccountsState) => void;
  /** Says to the user's account of this application which player they are, or no longer are. */
  readonly link: (account: McAccount, accessToken: string | undefined) => Promise<unknown>;
  readonly unlink: (accountId: string) => Promise<unknown>;
}

const withoutToken = ({ accountId, uuid, name, lastUsedAt }: StoredAccount): McAccount => ({
  accountId,
  uuid,
  name,
  lastUsedAt,
});

const told = ({ accounts, activeAccountId }: StoredAccounts): McAccounts => ({
  accounts: accounts.map(withoutToken),
  activeAccountId,
});

/**
 * The accounts with which the user plays on this computer. An account goes only when Microsoft says that its sign-in is
 * over, or when the user removes it.
 */
export class MinecraftAccounts {
  readonly #sessions = new Map<string, { readonly session: MinecraftSession; readonly at: number }>();
  #renewals = new SingleFlight<string, MinecraftSession>();
  /** Who comes and who goes, one after another: a sign-in that is over must not take a new one along. */
  readonly #comings = new SerialQueue();
  readonly #links = new SerialQueue();
  /** What was read from the secret store or could not be written there. */
  readonly #tokens = new Map<string, string>();
  /** Whether the active account is signed in; null while that is not known. */
  #isValid: boolean | null = null;
  #problem: Failure | undefined;
  /** False when the last sign-in is forgotten as soon as the application closes. */
  #isKept = true;
  #isChecking = false;

  constructor(private readonly parts: AccountParts) {}

  async list(): Promise<McAccounts> {
    return told(await this.parts.file.read());
  }

  async active(): Promise<McAccount | undefined> {
    const { accounts, activeAccountId } = await this.list();
    return accounts.find(({ accountId }) => accountId === activeAccountId);
  }

  async tellState(): Promise<void> {
    const failure = this.#problem ?? (this.#isKept ? undefined : NOT_KEPT);
    this.parts.tell({
      ...(await this.list()),
      activeAccountValid: this.#isValid,
      authState: this.#isValid === null ? 'idle' : this.#isValid ? 'authenticated' : 'error',
      lastError: failure ? wordPhrase(FAILURES, failure) : null,
      ...(failure && { failure }),
    });
  }

  /** Undefined when there is none. Fails while the secret store is locked or missing. */
  async refreshToken(accountId: string): Promise<string | undefined> {
    const id = normalizeUuid(accountId);
    const { accounts } = await this.parts.file.read();
    const account = accounts.find((stored) => stored.accountId === id);
    if (!account) return undefined;
    const known = this.#tokens.get(id) ?? account.refreshToken;
    if (known) return known;
    try {
      const token = await this.parts.secrets.read(id);
      if (token) this.#tokens.set(id, token);
      return token;
    } catch (cause) {
      throw new FailureError('secretStoreClosed', undefined, { cause });
    }
  }

  async launchSession(signal?: AbortSignal): Promise<LaunchSession> {
    const account = await this.active();
    if (!account) throw new FailureError('noActiveMinecraftAccount');
    const { uuid, name, accessToken, expiresAt } = await this.session(account.accountId, signal);
    return { accountId: uuid, username: name, uuid, accessToken, userType: 'msa', expiresAt };
  }

  /** A session of a few minutes ago, or a new one. Fails when none can be had at the moment. */
  async session(accountId: string, signal?: AbortSignal): Promise<MinecraftSession> {
    const cached = this.#sessions.get(accountId);
    if (cached && Date.now() - cached.at <= SESSION_CACHE_TTL_MS) return cached.session;
    const renewals = this.#renewals;
    try {
      return await abortable(
        renewals.run(accountId, () => this.#renew(accountId)),
        signal,
      );
    } catch (error) {
      // One that was given up may hang for long: whoever asks next does not wait for it.
      if (signal?.aborted && this.#renewals === renewals) this.#renewals = new SingleFlight();
      throw error;
    }
  }

  async #renew(accountId: string): Promise<MinecraftSession> {
    const token = await this.refreshToken(accountId);
    if (!token) throw new FailureError('minecraftSignedOut');
    // The user may sign in again or remove the account meanwhile.
    const isStillThis = async () => (await this.refreshToken(accountId)) === token;
    try {
      const renewed = await this.parts.signIn.renew(token);
      const { uuid } = renewed.session;
      if (uuid !== accountId) throw new SignInOver(`The sign-in of ${accountId} belongs to ${uuid}`);
      await this.#comings.run(async () => {
        if (await isStillThis()) await this.#keep(renewed);
      });
      return renewed.session;
    } catch (error) {
      if (!(error instanceof SignInOver)) throw error;
      await this.#comings.run(async () => {
        const { failure } = new FailureError('minecraftAccountDropped');
        if (await isStillThis()) await this.#drop(accountId, failure);
      });
      const newer = this.#sessions.get(accountId);
      if (newer) return newer.session;
      throw new FailureError('minecraftSignedOut', undefined, { cause: error });
    }
  }

  async #keep({ session, refreshToken }: SignedIn): Promise<void> {
    this.#sessions.set(session.uuid, { session, at: Date.now() });
    await this.#keepToken(session.uuid, refreshToken);
  }

  /** Keeps a token that a launcher has renewed, unless the user has signed in anew or left meanwhile. */
  takeRenewedToken(accountId: string, before: string, renewed: string): Promise<void> {
    return this.#comings.run(async () => {
      if ((await this.refreshToken(accountId)) === before) await this.#keepToken(accountId, renewed);
    });
  }

  async #keepToken(accountId: string, token: string): Promise<void> {
    this.#tokens.set(accountId, token);
    const isStored = await this.parts.secrets.write(accountId, token).then(
      () => true,
      (error) => {
        console.warn('[MCAuth] The secret store does not take the sign-in:', messageOf(error));
        return false;
      },
    );
    const { accounts } = await this.parts.file.read();
    const isInFile = accounts.some((account) => account.accountId === accountId && account.refreshToken);
    this.#isKept = isStored || isInFile;
    if (!isStored || !isInFile) return;
    const update = this.parts.file.update((stored) => ({
      ...stored,
      accounts: stored.accounts.map((account) =>
        account.accountId === accountId ? withoutToken(account) : account,
      ),
    }));
    await update.catch((error) => console.warn('[MCAuth] A token stays in the file:', messageOf(error)));
  }

  /** Brings tokens that still lie in the file into the secret store, as far as it takes them. */
  async #storeOldTokens(): Promise<void> {
    for (const { accountId, refreshToken } of (await this.parts.file.read()).accounts) {
      if (refreshToken) await this.#keepToken(accountId, this.#tokens.get(accountId) ?? refreshToken);
    }
  }

  async #change(change: (stored: StoredAccounts) => Partial<StoredAccounts>): Promise<McAccounts> {
    const changed = await this.parts.file.update((stored) => {
      const { accounts, activeAccountId } = { ...stored, ...change(stored) };
      // A token of old stays in the file until the secret store has taken it.
      const left = accounts.map((account) => {
        const { refreshToken } = account;
        return { ...withoutToken(account), ...(refreshToken && { refreshToken }) };
      });
      return { version: 1, activeAccountId, accounts: left };
    });
    await this.tellState();
    return told(changed);
  }

  /** Forgets an account. If it was the active one, none is active then. */
  async #drop(accountId: string, why?: Failure): Promise<McAccounts> {
    this.#tellBackend(() => this.parts.unlink(accountId));
    if ((await this.list()).activeAccountId === accountId) {
      this.#isValid = why ? false : null;
      this.#problem = why;
    }
    const left = await this.#change(({ accounts, activeAccountId }) => ({
      accounts: accounts.filter((account) => account.accountId !== accountId),
      activeAccountId: activeAccountId === accountId ? null : activeAccountId,
    }));
    this.#sessions.delete(accountId);
    this.#tokens.delete(accountId);
    await this.parts.secrets.remove(accountId).catch((error) => {
      console.warn('[MCAuth] A token was not deleted:', messageOf(error));
    });
    return left;
  }

  /** Nobody waits for the backend. */
  #tellBackend(change: () => Promise<unknown>): void {
    this.#links.run(change).catch((error) => {
      console.warn('[MCAccountLink] The backend does not know of it:', messageOf(error));
    });
  }

  /** Takes in somebody who has just signed in, as the active account. */
  async add(signedIn: SignedIn): Promise<void> {
    const { uuid, name } = signedIn.session;
    await this.#comings.run(async () => {
      await this.#keep(signedIn);
      await this.#activate({ accountId: uuid, uuid, name, lastUsedAt: Date.now() }, true);
    });
  }

  /** Without an answer from Microsoft the account becomes the active one all the same. */
  async switchTo(accountId: string): Promise<McAccounts> {
    const id = normalizeUuid(accountId);
    const account = (await this.list()).accounts.find((stored) => stored.accountId === id);
    if (!account) throw new FailureError('minecraftAccountNotFound', { accountId });
    const isValid = await this.#isSignedIn(id);
    if (isValid === false) throw new FailureError('minecraftSignedOut');
    return this.#comings.run(() => this.#activate({ ...account, lastUsedAt: Date.now() }, isValid));
  }

  async #activate(account: McAccount, isValid: boolean | null): Promise<McAccounts> {
    const { accountId } = account;
    this.#isValid = isValid;
    this.#problem = undefined;
    const changed = await this.#change(({ accounts }) => ({
      accounts: upsertAccount(accounts, account),
      activeAccountId: accountId,
    }));
    const accessToken = this.#sessions.get(accountId)?.session.accessToken;
    this.#tellBackend(() => this.parts.link(account, accessToken));
    return changed;
  }

  /** Nobody is signed in to the game then. The account stays on the list, unless it is to be forgotten. */
  clearActive({ forget = false } = {}): Promise<McAccounts> {
    return this.#comings.run(async () => {
      const { activeAccountId } = await this.list();
      if (activeAccountId && forget) return this.#drop(activeAccountId);
      if (activeAccountId) this.#tellBackend(() => this.parts.unlink(activeAccountId));
      this.#isValid = null;
      this.#problem = undefined;
      return this.#change(() => ({ activeAccountId: null }));
    });
  }

  /** Null when it cannot be found out: without a network, a secret store that is open, or an answer of use. */
  async #isSignedIn(accountId: string, signal?: AbortSignal): Promise<boolean | null> {
    try {
      await this.session(accountId, signal);
      return true;
    } catch (error) {
      console.warn(`[MCAuth] No session for ${accountId}:`, messageOf(error));
      return error instanceof FailureError && error.failure.code === 'minecraftSignedOut' ? false : null;
    }
  }

  /** Asks Microsoft about every account, the active one first. What cannot be found out changes nothing. */
  async check(signal?: AbortSignal): Promise<McAccounts> {
    const { accounts, activeAccountId } = await this.parts.file.read();
    if (this.#isChecking || accounts.length === 0) return this.list();
    this.#isChecking = true;
    try {
      if (accounts.some(({ refreshToken }) => refreshToken)) {
        await this.#comings.run(() => this.#storeOldTokens());
      }
      const ids = accounts.map(({ accountId }) => accountId);
      for (const id of new Set(activeAccountId ? [activeAccountId, ...ids] : ids)) {
        if (signal?.aborted) break;
        const isValid = await this.#isSignedIn(id, signal);
        if ((await this.list()).activeAccountId !== id) continue;
        this.#isValid = isValid;
        this.#problem = isValid === false ? new FailureError('minecraftSignInMissing').failure : undefined;
        await this.tellState();
      }
    } finally {
      this.#isChecking = false;
    }
    return this.list();
  }
}
