import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import type { ResourcePackRecord } from '#shared/types/server-record';
import { application } from '../../../application';

type Tokens = Readonly<Record<string, string>>;

const isTokens = (value: unknown): value is Tokens =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * By pack. Whoever has the token of a pack can delete it, so these are kept apart from the list of servers, which goes
 * to the window and into its backups.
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
