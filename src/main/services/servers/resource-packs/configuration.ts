import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { replaceWithCopy } from '#node/safe-file';
import { KeyedQueue } from '#node/serial-queue';
import { editionOf } from '#shared/rules/server-kinds';
import {
  type ParsedServerProperties,
  updateServerPropertiesRobust,
  withoutServerProperties,
} from '#shared/rules/server-properties';
import type { ResourcePackChange } from '#shared/types/contract/servers/resource-packs';
import type { ResourcePackRecord, ServerRecord, StoredServer } from '#shared/types/server-record';
import { sendToRenderer } from '../../app/broadcast';
import { checkFolderTakesChanges, getServerListSnapshot, getServerRecord, updateServerInList } from '../list';
import { showWarningInConsole } from '../live';
import { changeServerProperties } from '../properties';
import { deletePack } from './pack-service';
import { forgetToken, keepToken, moveTokenToStore, tokenOf } from './tokens';

const RESOURCE_PACK_PROPERTY_KEYS = [
  'resource-pack',
  'resource-pack-sha1',
  'resource-pack-id',
  'require-resource-pack',
  'resource-pack-prompt',
] as const;

const PROMPT = JSON.stringify({ text: 'This server uses a custom resource pack.' });

/** Converts a pack id to the UUID format of the game. */
function toPackPropertyUuid(id: string): string {
  const digits = id.replaceAll('-', '');
  if (!/^[\da-f]{32}$/i.test(digits)) return id;
  return digits.toLowerCase().replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** Sets only the pack itself. The user decides whether players must accept it. */
const offering =
  ({ url, sha1, id }: ResourcePackRecord) =>
  (present: ParsedServerProperties): ParsedServerProperties =>
    updateServerPropertiesRobust(present, {
      'resource-pack': url,
      'resource-pack-sha1': sha1,
      'resource-pack-id': toPackPropertyUuid(id),
      ...(!('require-resource-pack' in present.properties) && { 'require-resource-pack': false }),
      ...(!('resource-pack-prompt' in present.properties) && { 'resource-pack-prompt': PROMPT }),
    });

/** Offers the server's pack again if its settings were made anew without it. */
export async function offerPack({ id, serverPath, resourcePack }: StoredServer): Promise<void> {
  if (!resourcePack || !serverPath) return;
  await changeServerProperties({ id, serverPath }, (present) =>
    present.properties['resource-pack'] ? present : offering(resourcePack)(present),
  );
}

type ServerWithFolder = ServerRecord & { readonly serverPath: string };

/** The local copy of the pack. The path in the record of a copied server may still name the original's folder. */
export const localPackOf = ({ serverPath }: Pick<ServerWithFolder, 'serverPath'>): string =>
  join(serverPath, '.vezorivarive', 'resource-pack.zip');

/** Finds a server, and throws if it cannot have a resource pack or its folder is missing. */
export async function serverForPack(serverId: string): Promise<ServerWithFolder> {
  const server = await getServerRecord(serverId);
  if (!server) throw new FailureError('resourcePackServerNotFound');
  const { serverType, serverPath } = server;
  if (editionOf(serverType) === 'bedrock') throw new FailureError('resourcePackNotForBedrock');
  if (!serverPath) throw new FailureError('resourcePackFolderNotFound');
  await checkFolderTakesChanges(server);
  return { ...server, serverPath };
}

/** Runs the pack changes of each server one after another. */
const changes = new KeyedQueue();

/** Saves a copy from which an expired pack can be uploaded again. Returns false if that fails. */
async function keepLocalCopy(archive: string, copy: string): Promise<boolean> {
  if (resolve(archive) === resolve(copy)) return true;
  try {
    await replaceWithCopy(copy, archive);
    return true;
  } catch (error) {
    console.warn('[resourcePack] Failed to store local pack copy (continuing):', messageOf(error));
    return false;
  }
}

/** Sets the resource pack of a server. Returns the new and the previous record. */
export const setPack = (serverId: string, hosted: ResourcePackRecord, token: string, archive: string) =>
  changes.run(serverId, async () => {
    const server = await serverForPack(serverId);
    await keepToken(hosted.id, token);
    await changeServerProperties(server, offering(hosted));
    await updateServerInList(serverId, { resourcePack: hosted });
    // Replaces the copy last, because it belongs to the previous pack until then.
    const localPath = localPackOf(server);
    const hasCopy = await keepLocalCopy(archive, localPath);
    const pack = hasCopy ? { ...hosted, localPath } : hosted;
    if (hasCopy) await updateServerInList(serverId, { resourcePack: pack });
    return { pack, before: server.resourcePack };
  });

/** Deletes a hosted pack, unless another server uses it or its token is lost. */
export async function deleteHostedPack(pack: ResourcePackRecord, serverId: string): Promise<void> {
  const isShared = getServerListSnapshot().some(
    ({ id, resourcePack }) => id !== serverId && resourcePack?.id === pack.id,
  );
  const token = isShared ? undefined : await tokenOf(pack);
  if (!token) return;
  await deletePack(pack.id, token);
}

/** Tells the user about a changed pack, also in the server's console, where the message stays readable. */
export function sendPackChange(
  serverId: string,
  reason: ResourcePackChange['reason'],
  { message, failure }: FailureError,
): void {
  if (reason !== 'removed-by-user') showWarningInConsole(serverId, failure);
  sendToRenderer('resource-pack-changed', { serverId, reason, message, failure });
}

/** Removes a pack from a server, unless it was already replaced. */
export const clearPack = (
  serverId: string,
  packId: string,
  reason: ResourcePackChange['reason'],
  notice: FailureError,
): Promise<void> =>
  changes.run(serverId, async () => {
    const server = await getServerRecord(serverId);
    if (server?.resourcePack?.id !== packId) return;
    const { serverPath } = server;
    if (serverPath) {
      await checkFolderTakesChanges(server); // the settings of a missing folder look empty
      await changeServerProperties({ id: serverId, serverPath }, (present) =>
        withoutServerProperties(present, RESOURCE_PACK_PROPERTY_KEYS),
      );
    }
    await updateServerInList(serverId, { resourcePack: undefined });
    if (serverPath) await rm(localPackOf({ serverPath }), { force: true }).catch(() => {});
    const isShared = getServerListSnapshot().some(({ resourcePack }) => resourcePack?.id === packId);
    if (!isShared) await forgetToken(packId).catch(() => {});
    sendPackChange(serverId, reason, notice);
  });

/** Moves the token out of the record, where earlier versions saved it. */
export async function keepTokenApart(serverId: string, pack: ResourcePackRecord): Promise<void> {
  await moveTokenToStore(pack);
  if (!pack.deleteToken) return;
  await updateServerInList(serverId, ({ resourcePack }) => {
    const { deleteToken: _kept, ...others } = resourcePack ?? pack;
    return { resourcePack: resourcePack && others };
  });
}
