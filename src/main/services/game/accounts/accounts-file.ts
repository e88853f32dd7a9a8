import { JsonFile } from '#node/json-file';
import type { McAccount } from '#shared/types/contract/game/accounts';
import { normalizeUuid } from './session';

export interface StoredAccount extends McAccount {
  /** Only in old files, from before tokens were stored in the system's secret store. */
  readonly refreshToken?: string;
}

export interface StoredAccounts {
  readonly version: number;
  readonly activeAccountId: string | null;
  readonly accounts: readonly StoredAccount[];
}

/** The first complete JSON object in a damaged text. */
function firstObjectIn(text: string): string | undefined {
  const start = text.indexOf('{');
  let depth = 0;
  for (const { 0: token, index } of text.slice(Math.max(start, 0)).matchAll(/"(?:[^"\\]|\\.)*"|[{}]/gs)) {
    if (token === '{') depth++;
    if (token === '}' && --depth === 0) return text.slice(start, start + index + 1);
  }
  return undefined;
}

function parseAccounts(read: unknown): StoredAccounts | undefined {
  if (typeof read !== 'object' || read === null || Array.isArray(read)) return undefined;
  const { version, activeAccountId, accounts } = read as Partial<Record<keyof StoredAccounts, unknown>>;
  const isAccount = (account: unknown): account is StoredAccount =>
    typeof (account as StoredAccount | null)?.accountId === 'string';
  return {
    version: typeof version === 'number' ? version : 1,
    activeAccountId: typeof activeAccountId === 'string' ? normalizeUuid(activeAccountId) : null,
    accounts: (Array.isArray(accounts) ? accounts.filter(isAccount) : []).map((account) => {
      const id = normalizeUuid(account.accountId);
      return { ...account, accountId: id, uuid: id };
    }),
  };
}

export const accountsFile = (path: string) =>
  new JsonFile<StoredAccounts>(path, {
    parse: parseAccounts,
    salvage: firstObjectIn,
    initial: () => ({ version: 1, activeAccountId: null, accounts: [] }),
    space: 2,
    mode: 0o600,
  });

/** Updates an account in the list, or adds a new one at the beginning. */
export function upsertAccount<Account extends McAccount>(
  accounts: readonly Account[],
  account: Account,
): readonly Account[] {
  const isKnown = accounts.some(({ accountId }) => accountId === account.accountId);
  return isKnown
    ? accounts.map((stored) => (stored.accountId === account.accountId ? { ...stored, ...account } : stored))
    : [account, ...accounts];
}
