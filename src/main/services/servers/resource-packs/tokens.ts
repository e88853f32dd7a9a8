import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import { systemSecrets } from '#node/secrets';
import type { ResourcePackRecord } from '#shared/types/server-record';
import { application } from '../../../application';

type Tokens = Readonly<Record<string, string>>;

const isTokens = (value: unknown): value is Tokens =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const secrets = systemSecrets(`${application.name} resource packs ${application.userDataDir}`);
/** Asked only once, because the desktop may ask the user to unlock the store each time. */
let isStoreClosed = false;

/**
 * The secret tokens for deleting packs, by pack id; empty for tokens in the system's secret store. They are not in the
 * server list, because that is sent to the window and copied to backups.
 */
const file = new JsonFile<Tokens>(join(application.userDataDir, 'resource-pack-tokens.json'), {
  parse: (read) => (isTokens(read) ? read : undefined),
  initial: () => ({}),
  mode: 0o600,
});

/** Undefined if the token is lost or the secret store is locked. The hosted pack then stays until it expires. */
export async function tokenOf({ id, deleteToken }: ResourcePackRecord): Promise<string | undefined> {
  const tokens = await file.read();
  if (!Object.hasOwn(tokens, id)) return deleteToken;
  if (tokens[id]) return tokens[id];
  return secrets.read(id).catch((error) => {
    console.warn(`[resourcePack] The token of ${id} cannot be read:`, messageOf(error));
    return undefined;
  });
}

export async function keepToken(packId: string, token: string): Promise<void> {
  if (!isStoreClosed) {
    await secrets.write(packId, token).catch((error) => {
      isStoreClosed = true;
      console.warn('[resourcePack] There is no open store for secrets:', messageOf(error));
    });
  }
  await file.update((tokens) => ({ ...tokens, [packId]: isStoreClosed ? token : '' }));
}

/** Moves a token out of the file or the record, where earlier versions saved it. */
export async function moveTokenToStore({ id, deleteToken }: ResourcePackRecord): Promise<void> {
  const token = (await file.read())[id] || deleteToken;
  if (token) await keepToken(id, token);
}

export async function forgetToken(packId: string): Promise<void> {
  const isInStore = (await file.read())[packId] === '';
  await file.update(({ [packId]: _forgotten, ...others }) => others);
  if (isInStore) await secrets.remove(packId);
}
