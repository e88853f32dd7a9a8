import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import type { ResourcePackRecord } from '#shared/types/server-record';
import { application } from '../../../application';

type Tokens = Readonly<Record<string, string>>;

const isTokens = (value: unknown): value is Tokens =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * The secret tokens for deleting packs, by pack id. They are not in the server list, because that is sent to the window
 * and copied to backups.
 */
const file = new JsonFile<Tokens>(join(application.userDataDir, 'resource-pack-tokens.json'), {
  parse: (read) => (isTokens(read) ? read : undefined),
  initial: () => ({}),
  mode: 0o600,
});

export async function tokenOf({ id, deleteToken }: ResourcePackRecord): Promise<string | undefined> {
  const tokens = await file.read();
  return Object.hasOwn(tokens, id) ? tokens[id] : deleteToken;
}

export const keepToken = (packId: string, token: string): Promise<unknown> =>
  file.update((tokens) => ({ ...tokens, [packId]: token }));

export const forgetToken = (packId: string): Promise<unknown> =>
  file.update(({ [packId]: _forgotten, ...others }) => others);
