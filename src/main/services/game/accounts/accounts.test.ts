import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { McAccountsState } from '#shared/types/contract/game/accounts';
import { startStandIns } from '../../../../../sandbox/services-file';
import { microsoft, PLAYERS } from '../../../../../sandbox/stand-ins/microsoft';
import { accountsFile } from './accounts-file';
import { environmentFailureOf } from './environment-failures';
import { microsoftSignIn } from './microsoft';
import { MinecraftAccounts } from './minecraft-accounts';
import { extractMinecraftJwtXuid, normalizeUuid } from './session';

const service = microsoft();
const home = mkdtempSync(join(tmpdir(), 'vezorivarive-game-accounts-'));
const path = join(home, 'minecraft-accounts.json');
const [mara, ilja] = PLAYERS.map((player) => ({ ...player, id: normalizeUuid(player.id) }));
if (!mara || !ilja) throw new Error('The stand-in knows too few players');

beforeAll(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  return startStandIns(service);
});
afterAll(() => rmSync(home, { recursive: true }));

const secrets = {
  kept: new Map<string, string>(),
  isLocked: false,
  open() {
    if (secrets.isLocked) throw new Error('locked');
    return secrets.kept;
  },
  read: async (name: string) => secrets.open().get(name),
  write: async (name: string, secret: string) => void secrets.open().set(name, secret),
  remove: async (name: string) => void secrets.open().delete(name),
};

beforeEach(() => {
  service.behave();
  Object.assign(service.settings, { showsNetworkLogin: false, renewsAs: undefined, xboxRefusal: undefined });
  secrets.isLocked = false;
  secrets.kept.clear();
  rmSync(path, { force: true });
});

/** The accounts as the application loads them at its start. */
function start() {
  const states: McAccountsState[] = [];
  const unlinked: string[] = [];
  const accounts = new MinecraftAccounts({
    file: accountsFile(path),
    secrets,
    signIn: microsoftSignIn,
    sendState: (state) => states.push(state),
    link: async () => {},
    unlink: async (id) => unlinked.push(id),
  });
  return { accounts, states, unlinked, last: () => states.at(-1) };
}

const signInAs = (player: (typeof PLAYERS)[number]) => microsoftSignIn.renew(service.issue(player));
const idsIn = (state: { readonly accounts: readonly { readonly accountId: string }[] } | undefined) =>
  state?.accounts.map(({ accountId }) => accountId);

it.each<[string, () => unknown, valid: boolean | null, isThere: boolean]>([
  ['the sign-in is valid', () => {}, true, true],
  ['the service limits requests', () => service.behave({ refuse: 429 }), null, true],
  ['the service has an internal error', () => service.behave({ refuse: 503 }), null, true],
  ['there is no network', () => service.behave({ refuse: 'connection' }), null, true],
  [
    'the login page of a network answers',
    () => Object.assign(service.settings, { showsNetworkLogin: true }),
    null,
    true,
  ],
  ['Xbox refuses', () => Object.assign(service.settings, { xboxRefusal: 2148916238 }), null, true],
  [
    'the profile cannot be read',
    () => service.behave({ route: 'GET /minecraft/profile', refuse: 429 }),
    null,
    true,
  ],
  ['the secret store is locked', () => Object.assign(secrets, { isLocked: true }), null, true],
  ['the secret store has lost the token', () => secrets.kept.clear(), false, true],
  ['the sign-in was revoked', () => service.revokeAll(), false, false],
  [
    'the token belongs to another player',
    () => Object.assign(service.settings, { renewsAs: ilja }),
    false,
    false,
  ],
])(
  "reports the account's state after a start when %s",
  async (_trouble, happen, activeAccountValid, isThere) => {
    await start().accounts.add(await signInAs(mara));
    const { accounts, last, unlinked } = start();
    happen();
    await accounts.check();
    expect(last()).toMatchObject({ activeAccountValid, activeAccountId: isThere ? mara.id : null });
    expect(idsIn(last())).toEqual(isThere ? [mara.id] : []);
    expect(unlinked).toEqual(isThere ? [] : [mara.id]);
    expect(secrets.kept.has(mara.id)).toBe(isThere && activeAccountValid !== false);
  },
);

it('limits the wait for a service that does not answer', async () => {
  await start().accounts.add(await signInAs(mara));
  service.behave({ delayMs: 60_000 });
  const { accounts, last } = start();
  const asked = service.requests.length;
  const limit = new AbortController();
  const checked = accounts.check(limit.signal);
  await vi.waitFor(() => expect(service.requests.length).toBeGreaterThan(asked));
  limit.abort();
  expect(idsIn(await checked)).toEqual([mara.id]);
  expect(last()).toMatchObject({ activeAccountValid: null, authState: 'idle', lastError: null });
});

it('uses the chosen account, online or offline, and reveals no token', async () => {
  const { accounts, states, last } = start();
  await expect(accounts.launchSession()).rejects.toThrow('No active Minecraft account selected.');
  await accounts.add(await signInAs(mara));
  await accounts.add(await signInAs(ilja));
  const asked = service.requests.length;
  const session = await accounts.launchSession();
  expect(session).toMatchObject({ accountId: ilja.id, username: 'Ilja', userType: 'msa' });
  expect(extractMinecraftJwtXuid(session.accessToken)).toBe(ilja.xuid);
  expect(service.requests).toHaveLength(asked); // the account signed in a moment ago

  const next = start();
  service.behave({ refuse: 'connection' });
  expect(await next.accounts.switchTo(mara.id.toUpperCase())).toMatchObject({ activeAccountId: mara.id });
  await expect(next.accounts.launchSession()).rejects.toThrow();
  service.behave();
  expect(await next.accounts.launchSession()).toMatchObject({ username: 'Mara' });
  await expect(next.accounts.switchTo('nobody')).rejects.toThrow('Account not found: nobody');

  expect(await next.accounts.clearActive()).toMatchObject({ activeAccountId: null });
  expect(next.last()).toMatchObject({ authState: 'idle', activeAccountValid: null });
  expect(idsIn(next.last())).toEqual([ilja.id, mara.id]);
  await next.accounts.switchTo(mara.id);
  expect(idsIn(await next.accounts.clearActive({ forget: true }))).toEqual([ilja.id]);
  await vi.waitFor(() => expect([...secrets.kept.keys()]).toEqual([ilja.id]));
  expect(last()).toMatchObject({ authState: 'authenticated', lastError: null });
  secrets.kept.clear();
  expect(idsIn(await start().accounts.forget(ilja.id))).toEqual([]);
  const seen = JSON.stringify([states, next.states]) + readFileSync(path, 'utf8');
  expect(seen).not.toMatch(/M\.|eyJ/);
  if (process.platform !== 'win32') expect(statSync(path).mode & 0o777).toBe(0o600);
});

it('reports a sign-in that could not be stored', async () => {
  secrets.isLocked = true;
  const { accounts, last } = start();
  await accounts.add(await signInAs(mara));
  expect(last()).toMatchObject({
    authState: 'authenticated',
    failure: { code: 'minecraftSignInNotKept' },
  });
  expect(await accounts.refreshToken(mara.id)).toMatch(/^M\./);
  await expect(start().accounts.launchSession()).rejects.toThrow('Unlock it');
});

it('keeps a new sign-in when the old one turns out to have ended', async () => {
  await start().accounts.add(await signInAs(mara));
  service.revokeAll();
  const again = await signInAs(mara);
  const { accounts, last } = start();
  service.behave({ delayMs: 300 });
  const check = accounts.check();
  await vi.waitFor(() => expect(service.requests.at(-1)?.path).toBe('/oauth20_token.srf'));
  await accounts.add(again);
  await check;
  expect(last()).toMatchObject({ activeAccountId: mara.id, activeAccountValid: true });
  expect(await accounts.refreshToken(mara.id)).toBe(again.refreshToken);
});

it('reads an old accounts file with damage at its end, and moves its token to the secret store', async () => {
  const refreshToken = service.issue(mara);
  const old = { accountId: mara.id, uuid: mara.id, name: 'Ma"}ra', lastUsedAt: 1, refreshToken };
  const whole = { version: 1, activeAccountId: mara.id, accounts: [old] };
  writeFileSync(path, `${JSON.stringify(whole, null, 2)}\n{"version": 1, "acc`);
  const { accounts, last } = start();
  expect(await accounts.refreshToken(mara.id)).toBe(refreshToken);
  await accounts.check();
  expect(last()).toMatchObject({ activeAccountValid: true, accounts: [{ name: 'Ma"}ra' }] });
  expect(readFileSync(path, 'utf8')).not.toContain('refreshToken');
  expect(secrets.kept.get(mara.id)).toMatch(/^M\./);
  expect(readdirSync(home).filter((name) => name.includes('.damaged-'))).toHaveLength(1);
});

it('keeps an old token in the file until the secret store accepts it', async () => {
  const refreshToken = service.issue(mara);
  const old = { accountId: mara.id, uuid: mara.id, name: 'Mara', lastUsedAt: 1, refreshToken };
  writeFileSync(path, JSON.stringify({ version: 1, activeAccountId: mara.id, accounts: [old] }));
  secrets.isLocked = true;
  const locked = start();
  await locked.accounts.check();
  await locked.accounts.switchTo(mara.id);
  expect(locked.last()).toMatchObject({ activeAccountValid: true, lastError: null });

  const next = start();
  expect(await next.accounts.launchSession()).toMatchObject({ username: 'Mara' });
  secrets.isLocked = false;
  await next.accounts.check();
  expect(readFileSync(path, 'utf8')).not.toContain('refreshToken');
  expect(await start().accounts.launchSession()).toMatchObject({ username: 'Mara' });
});

it('signs in again after a cancelled attempt, and recognises the login page of a network', async () => {
  await start().accounts.add(await signInAs(mara));
  const { accounts } = start();
  service.behave({ delayMs: 60_000 });
  await expect(accounts.launchSession(AbortSignal.timeout(200))).rejects.toThrow();
  service.behave();
  expect(await accounts.launchSession()).toMatchObject({ username: 'Mara' });
  service.settings.showsNetworkLogin = true;
  await expect(start().accounts.launchSession()).rejects.toMatchObject({
    failure: { code: 'networkInTheWay' },
  });
});

const failing = (code: string) => Object.assign(new Error(code), { code });
it.each([
  [new Error('Not written', { cause: failing('ENOSPC') }), 'diskFull'],
  [new Error('Silent', { cause: failing('SELF_SIGNED_CERT_IN_CHAIN') }), 'networkInTheWay'],
  [new SyntaxError('A damaged file of this computer'), undefined],
  [failing('ECONNRESET'), undefined],
])('%s is reported as %s', (error, code) => expect(environmentFailureOf(error)?.failure.code).toBe(code));

it.each([
  ['ABCDEF0123456789ABCDEF0123456789', 'abcdef01-2345-6789-abcd-ef0123456789'],
  [' ABCDEF01-2345-6789-abcd-ef0123456789 ', 'abcdef01-2345-6789-abcd-ef0123456789'],
  [' Too-short ', 'Too-short'],
  [undefined, ''],
])('normalizes the player id %j to %j', (given, written) => expect(normalizeUuid(given)).toBe(written));

it.each([
  ['', ''],
  ['no token', ''],
  [`a.${Buffer.from('{"xuid":2535}').toString('base64url')}.`, '2535'],
  [`a.${Buffer.from('{"xuid":null}').toString('base64url')}.`, ''],
  [`a.${Buffer.from('xuid').toString('base64url')}.`, ''],
])('reads the Xbox id in %j: %j', (token, xuid) => expect(extractMinecraftJwtXuid(token)).toBe(xuid));
