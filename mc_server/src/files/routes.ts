/*
 * Serves the properties, JSON lists, player data and icon of the server folder over HTTP. Handlers
 * check the request first and throw a `Refusal` with a status before anything is written. Changes
 * to the properties go through the queue in `properties`, while lists and the icon are replaced
 * directly. Player files are deleted by an exported function that other code can call without a
 * request.
 */
import { readFile, unlink } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import type { FastifyInstance } from 'fastify';
import { codeOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { checkFolderExists, folderState } from '#node/folders/folder-state';
import { isWithin } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { config } from '../configuration';
import { Refusal } from '../refusal';
import { done, route } from '../route';
import { writeJsonListFile } from './operations';
import { changeServerProperties, readServerProperties } from './properties';

/**
 * A world's files of a player, in the older layout and in that of game version 26. The game falls back to the old
 * state, `.dat_old`.
 */
function playerDataFiles(playerId: string): string[] {
  // A blank id names no player. The route refuses only an empty string, so an id of spaces ends
  // here with nothing deleted.
  if (playerId.trim() === '') return [];
  return [
    `playerdata/${playerId}.dat`,
    `playerdata/${playerId}.dat_old`,
    `players/data/${playerId}.dat`,
    `players/data/${playerId}.dat_old`,
    `advancements/${playerId}.json`,
    `players/advancements/${playerId}.json`,
    `stats/${playerId}.json`,
    `players/stats/${playerId}.json`,
  ];
}

const iconFile = () => join(config().serverDir, 'server-icon.png');

/** Deletes a player's files in a world and returns their paths. Throws if one of them may still be there. */
export async function deletePlayerFiles(playerId: string, worldName: string): Promise<string[]> {
  const { serverDir } = config();
  const world = resolve(serverDir, worldName);
  // `resolve` follows `..` and absolute names, so the check has to look at the result and not at
  // `worldName`.
  if (!isWithin(world, serverDir)) throw new Refusal(400, 'invalid worldName');
  // The id becomes part of file names; a separator in it could lead out of the world.
  if (/[/\\]/.test(playerId)) throw new Refusal(400, 'invalid playerId');
  // The world may be a link to another drive. A new server has no world yet.
  if ((await folderState(world)) !== 'deleted') await checkFolderExists(world);
  // If a later file cannot be deleted, the earlier ones are already gone and the error takes the
  // place of this list. A repeated call skips them.
  const deleted: string[] = [];
  for (const path of playerDataFiles(playerId).map((file) => join(world, file))) {
    try {
      await unlink(path);
      deleted.push(path);
    } catch (error) {
      // The file, or a folder on its way, does not exist. That is normal, because the paths of
      // both layouts are tried.
      if (['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')) continue;
      // A failure that is already known passes unchanged; another one is wrapped with the path and
      // keeps its cause.
      throw knownFailureOf(error)
        ? error
        : new FailureError('playerFileNotDeleted', { path }, { cause: error });
    }
  }
  return deleted;
}

/** Files that the host replaces as a whole. */
export function registerFileRoutes(app: FastifyInstance): void {
  route(app, 'GET /properties', async () => ({ content: await readServerProperties() }));

  route(app, 'PUT /properties', async ({ body: { content, before } }) => {
    if (typeof content !== 'string') throw new Refusal(400, 'content required');
    // The comparison runs inside the queued change, so no other queued change can come between it
    // and the write. Throwing here leaves the file untouched.
    await changeServerProperties((present) => {
      // Without `before`, the content replaces whatever is present.
      if (typeof before !== 'string' || present === before) return content;
      throw new Refusal(409, 'server.properties has changed meanwhile');
    });
    return done;
  });

  route(app, 'PUT /files/json', async ({ body }) => {
    const { fileName, data } = body;
    if (typeof fileName !== 'string' || fileName === '' || !Array.isArray(data)) {
      throw new Refusal(400, 'fileName and data array required');
    }
    const { serverDir } = config();
    const path = resolve(serverDir, fileName);
    // The separator matters: with the server folder `/srv/a`, a file in `/srv/ab` would pass a
    // plain prefix check. It also refuses `.`, which resolves to the folder itself.
    if (!path.startsWith(serverDir + sep)) throw new Refusal(400, 'invalid fileName');
    await writeJsonListFile(path, data);
    return done;
  });

  route(app, 'DELETE /files/player-data', async ({ body: { playerId, worldName } }) => {
    if (typeof playerId !== 'string' || playerId === '') throw new Refusal(400, 'playerId required');
    return { ...done, deleted: await deletePlayerFiles(playerId, String(worldName ?? 'world')) };
  });

  route(app, 'GET /icon', async (_request, reply) => {
    // Any read error counts as no icon, not only a missing file.
    const icon = await readFile(iconFile()).catch(() => undefined);
    if (!icon) throw new Refusal(404, 'No server icon');
    return reply.type('image/png').send(icon);
  });

  route(app, 'PUT /icon', async ({ body }) => {
    if (!Buffer.isBuffer(body) || body.length === 0) throw new Refusal(400, 'PNG body required');
    await replaceFile(iconFile(), body);
    return done;
  });
}
