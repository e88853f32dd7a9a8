import { abortable } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { JsonFile } from '#node/json-file';
import type { Secrets } from '#node/secrets';
import { SerialQueue } from '#node/serial-queue';
import { SingleFlight } from '#node/single-flight';
import { FAILURES, type Failure } from '#shared/texts/failures';
import { formatPhrase } from '#shared/texts/phrase';
import type { McAccount, McAccounts, McAccountsState } from '#shared/types/contract/game/accounts';
import { type StoredAccount, type StoredAccounts, upsertAccount } from './accounts-file';
import { type MinecraftSignIn, type SignedIn, SignInEnded } from './microsoft';
import { type LaunchSession, type MinecraftSession, normalizeUuid } from './session';

const NOT_STORED = new FailureError('minecraftSignInNotKept').failure;

/** Sessions up to this age are used again without asking Microsoft. */
const SESSION_CACHE_TTL_MS = 5 * 60 * 1000;

interface AccountParts {
  readonly file: JsonFile<StoredAccounts>;
  readonly secrets: Secrets;
  readonly signIn: Pick<MinecraftSignIn, 'renew'>;
  readonly sendState: (state: McAccountsState) => void;
  /** Links the Minecraft account to the user's account of this application. */
  readonly link: (account: McAccount, accessToken: string | undefined) => Promise<unknown>;
  readonly unlink: (accountId: string) => Promise<unknown>;
}

const withoutToken = ({ accountId, uuid, name, lastUsedAt }: StoredAccount): McAccount => ({
  accountId,
  uuid,
  name,
  lastUsedAt,
});

const publicState = ({ accounts, activeAccountId }: StoredAccounts): McAccounts => ({
  accounts: accounts.map(withoutToken),
  activeAccountId,
});

/**
 * The Minecraft accounts on this computer. An account is removed only when Microsoft has ended its sign-in,
 * or when the user removes it.
 */
export class MinecraftAccounts {
  readonly #sessions = new Map<string, { readonly session: MinecraftSession; readonly at: number }>();
  #renewals = new SingleFlight<string, MinecraftSession>();
  /** Adds and removes accounts one at a time, so that an ended sign-in does not remove a new one. */
  readonly #accountChanges = new SerialQueue();
  readonly #linkChanges = new SerialQueue();
  /** Tokens that were read from the secret store, or could not be written to it. */
  readonly #tokens = new Map<string, string>();
  /** Whether the active account is signed in; null while that is unknown. */
  #isValid: boolean | null = null;
  #problem: Failure | undefined;
  /** False when the last sign-in could not be stored, and is lost when the application quits. */
  #isStored = true;
  #isChecking = false;
  #isSigningIn = false;

  constructor(private readonly parts: AccountParts) {}

  async list(): Promise<McAccounts> {
    return publicState(await this.parts.file.read());
  }

  async active(): Promise<McAccount | undefined> {
    const { accounts, activeAccountId } = await this.list();
    return accounts.find(({ accountId }) => accountId === activeAccountId);
  }

  async broadcastState(): Promise<void> {
    const failure = this.#problem ?? (this.#isStored ? undefined : NOT_STORED);
    this.parts.sendState({
      ...(await this.list()),
      activeAccountValid: this.#isValid,
      authState: this.#isValid === null ? 'idle' : this.#isValid ? 'authenticated' : 'error',
      isSigningIn: this.#isSigningIn,
      lastError: failure ? formatPhrase(FAILURES, failure) : null,
      ...(failure && { failure }),
    });
  }

  async markSigningIn(isSigningIn: boolean): Promise<void> {
    if (this.#isSigningIn === isSigningIn) return;
    this.#isSigningIn = isSigningIn;
    await this.broadcastState();
  }

  /** Undefined when there is none. Throws while the secret store is locked or missing. */
  async refreshToken(accountId: string): Promise<string | undefined> {
    const id = normalizeUuid(accountId);
    const { accounts } = await this.parts.file.read();
    const account = accounts.find((stored) => stored.accountId === id);
    if (!account) return undefined;
    const token = this.#tokens.get(id) ?? account.refreshToken;
    if (token) return token;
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

  /** A recent session, or a new one. Throws when no session can be opened at the moment. */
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
      // A cancelled renewal may hang for long, so the next caller starts a new one.
      if (signal?.aborted && this.#renewals === renewals) this.#renewals = new SingleFlight();
      throw error;
    }
  }

  async #renew(accountId: string): Promise<MinecraftSession> {
    const token = await this.refreshToken(accountId);
    if (!token) throw new FailureError('minecraftSignedOut');
    // The user may sign in again or remove the account during the renewal.
    const isTokenCurrent = async () => (await this.refreshToken(accountId)) === token;
    try {
      const renewed = await this.parts.signIn.renew(token);
      const { uuid } = renewed.session;
      if (uuid !== accountId) throw new SignInEnded(`The sign-in of ${accountId} belongs to ${uuid}`);
      await this.#accountChanges.run(async () => {
        if (await isTokenCurrent()) await this.#storeSession(renewed);
      });
      return renewed.session;
    } catch (error) {
      if (!(error instanceof SignInEnded)) throw error;
      await this.#accountChanges.run(async () => {
        const { failure } = new FailureError('minecraftAccountDropped');
        if (await isTokenCurrent()) await this.#removeAccount(accountId, failure);
      });
      const newer = this.#sessions.get(accountId);
      if (newer) return newer.session;
      throw new FailureError('minecraftSignedOut', undefined, { cause: error });
    }
  }

  async #storeSession({ session, refreshToken }: SignedIn): Promise<void> {
    this.#sessions.set(session.uuid, { session, at: Date.now() });
    await this.#storeToken(session.uuid, refreshToken);
  }

  /** Stores a token that a launcher has renewed, unless the user has signed in again or removed the account. */
  storeRenewedToken(accountId: string, before: string, renewed: string): Promise<void> {
    return this.#accountChanges.run(async () => {
      if ((await this.refreshToken(accountId)) === before) await this.#storeToken(accountId, renewed);
    });
  }

  async #storeToken(accountId: string, token: string): Promise<void> {
    this.#tokens.set(accountId, token);
    const isStored = await this.parts.secrets.write(accountId, token).then(
      () => true,
      (error) => {
        console.warn('[MCAuth] Could not store the sign-in in the secret store:', messageOf(error));
        return false;
      },
    );
    const { accounts } = await this.parts.file.read();
    const isInFile = accounts.some((account) => account.accountId === accountId && account.refreshToken);
    this.#isStored = isStored || isInFile;
    if (!isStored || !isInFile) return;
    const update = this.parts.file.update((stored) => ({
      ...stored,
      accounts: stored.accounts.map((account) =>
        account.accountId === accountId ? withoutToken(account) : account,
      ),
    }));
    await update.catch((error) =>
      console.warn('[MCAuth] Could not remove a token from the file:', messageOf(error)),
    );
  }

  /** Moves tokens from the accounts file to the secret store, as far as the store accepts them. */
  async #storeOldTokens(): Promise<void> {
    for (const { accountId, refreshToken } of (await this.parts.file.read()).accounts) {
      if (refreshToken) await this.#storeToken(accountId, this.#tokens.get(accountId) ?? refreshToken);
    }
  }

  async #updateAccounts(change: (stored: StoredAccounts) => Partial<StoredAccounts>): Promise<McAccounts> {
    const changed = await this.parts.file.update((stored) => {
      const { accounts, activeAccountId } = { ...stored, ...change(stored) };
      // An old token stays in the file until the secret store has accepted it.
      const left = accounts.map((account) => {
        const { refreshToken } = account;
        return { ...withoutToken(account), ...(refreshToken && { refreshToken }) };
      });
      return { version: 1, activeAccountId, accounts: left };
    });
    await this.broadcastState();
    return publicState(changed);
  }

  /** Removes an account. If it was active, no account is active afterwards. */
  async #removeAccount(accountId: string, why?: Failure): Promise<McAccounts> {
    this.#updateBackend(() => this.parts.unlink(accountId));
    if ((await this.list()).activeAccountId === accountId) {
      this.#isValid = why ? false : null;
      this.#problem = why;
    }
    const left = await this.#updateAccounts(({ accounts, activeAccountId }) => ({
      accounts: accounts.filter((account) => account.accountId !== accountId),
      activeAccountId: activeAccountId === accountId ? null : activeAccountId,
    }));
    this.#sessions.delete(accountId);
    this.#tokens.delete(accountId);
    await this.parts.secrets.remove(accountId).catch((error) => {
      console.warn('[MCAuth] Could not delete a token:', messageOf(error));
    });
    return left;
  }

  /** Updates the backend in the background. */
  #updateBackend(change: () => Promise<unknown>): void {
    this.#linkChanges.run(change).catch((error) => {
      console.warn('[MCAccountLink] Could not update the backend:', messageOf(error));
    });
  }

  /** Adds an account after a sign-in and makes it the active one. */
  async add(signedIn: SignedIn): Promise<void> {
    const { uuid, name } = signedIn.session;
    await this.#accountChanges.run(async () => {
      await this.#storeSession(signedIn);
      await this.#activate({ accountId: uuid, uuid, name, lastUsedAt: Date.now() }, true);
    });
  }

  /** Makes an account active, even if Microsoft does not answer. */
  async switchTo(accountId: string): Promise<McAccounts> {
    const id = normalizeUuid(accountId);
    const account = (await this.list()).accounts.find((stored) => stored.accountId === id);
    if (!account) throw new FailureError('minecraftAccountNotFound', { accountId });
    const isValid = await this.#isSignedIn(id);
    if (isValid === false) throw new FailureError('minecraftSignedOut');
    return this.#accountChanges.run(() => this.#activate({ ...account, lastUsedAt: Date.now() }, isValid));
  }

  async #activate(account: McAccount, isValid: boolean | null): Promise<McAccounts> {
    const { accountId } = account;
    this.#isValid = isValid;
    this.#problem = undefined;
    const changed = await this.#updateAccounts(({ accounts }) => ({
      accounts: upsertAccount(accounts, account),
      activeAccountId: accountId,
    }));
    const accessToken = this.#sessions.get(accountId)?.session.accessToken;
    this.#updateBackend(() => this.parts.link(account, accessToken));
    return changed;
  }

  /** Removes an account from this computer, whether it is signed in or not. */
  forget(accountId: string): Promise<McAccounts> {
    return this.#accountChanges.run(() => this.#removeAccount(normalizeUuid(accountId)));
  }

  /** Leaves no account active. The account stays in the list unless `forget` is set. */
  clearActive({ forget = false } = {}): Promise<McAccounts> {
    return this.#accountChanges.run(async () => {
      const { activeAccountId } = await this.list();
      if (activeAccountId && forget) return this.#removeAccount(activeAccountId);
      if (activeAccountId) this.#updateBackend(() => this.parts.unlink(activeAccountId));
      this.#isValid = null;
      this.#problem = undefined;
      return this.#updateAccounts(() => ({ activeAccountId: null }));
    });
  }

  /** Null when it is unknown, because the network, the secret store or the service is not available. */
  async #isSignedIn(accountId: string, signal?: AbortSignal): Promise<boolean | null> {
    try {
      await this.session(accountId, signal);
      return true;
    } catch (error) {
      console.warn(`[MCAuth] No session for ${accountId}:`, messageOf(error));
      return error instanceof FailureError && error.failure.code === 'minecraftSignedOut' ? false : null;
    }
  }

  /** Checks every account with Microsoft, the active one first. An account whose state is unknown stays unchanged. */
  async check(signal?: AbortSignal): Promise<McAccounts> {
    const { accounts, activeAccountId } = await this.parts.file.read();
    if (this.#isChecking || accounts.length === 0) return this.list();
    this.#isChecking = true;
    try {
      if (accounts.some(({ refreshToken }) => refreshToken)) {
        await this.#accountChanges.run(() => this.#storeOldTokens());
      }
      const ids = accounts.map(({ accountId }) => accountId);
      for (const id of new Set(activeAccountId ? [activeAccountId, ...ids] : ids)) {
        if (signal?.aborted) break;
        const isValid = await this.#isSignedIn(id, signal);
        if ((await this.list()).activeAccountId !== id) continue;
        this.#isValid = isValid;
        this.#problem = isValid === false ? new FailureError('minecraftSignInMissing').failure : undefined;
        await this.broadcastState();
      }
    } finally {
      this.#isChecking = false;
    }
    return this.list();
  }
}
