/*
 * Serves the player lists over HTTP and passes changes on to the players module. The GET routes
 * return rows of the list files, while the two writing routes check the types of the body's fields
 * first. Registering also hands saveBedrockPlayer to the console.
 */
import type { FastifyInstance } from 'fastify';
import { onBedrockPlayer } from '../console';
import { Refusal } from '../refusal';
import { done, route } from '../route';
import { readJsonList } from './lists';
import { checkedName, deletePlayerData, modifyPlayerList } from './players';
import { saveBedrockPlayer } from './usercache';

export function registerPlayerRoutes(app: FastifyInstance): void {
  onBedrockPlayer(saveBedrockPlayer);
  // Rows of whitelist.json come before those of allowlist.json, and nothing added here tells them
  // apart.
  route(app, 'GET /players/whitelist', async () => ({
    players: [...(await readJsonList('whitelist.json')), ...(await readJsonList('allowlist.json'))],
  }));
  route(app, 'GET /players/ops', async () => ({
    players: [...(await readJsonList('ops.json')), ...(await readJsonList('permissions.json'))],
  }));
  route(app, 'GET /players/banned', async () => ({ players: await readJsonList('banned-players.json') }));

  route(app, 'POST /players/modify', async ({ body }) => {
    // The default replaces only a missing reason, so null is refused below.
    const { command, isBedrock, reason = '', playerId } = body;
    if (typeof command !== 'string' || command === '') throw new Refusal(400, 'command required');
    if (typeof reason !== 'string') throw new Refusal(400, 'invalid reason');
    if (playerId !== undefined && typeof playerId !== 'string') throw new Refusal(400, 'invalid playerId');
    // Anything but a literal true, even the string "true", selects Java.
    await modifyPlayerList(command, isBedrock === true, { reason, playerId });
    return done;
  });

  route(app, 'DELETE /players/:playerName', async ({ params, body: { playerId, isBedrock } }) => {
    if (typeof playerId !== 'string' || playerId === '') throw new Refusal(400, 'playerId required');
    // The host sends the id as the name when the name is unknown.
    const name = params.playerName === playerId ? undefined : checkedName(params.playerName);
    // Without a name, nobody is kicked and rows are matched by id.
    await deletePlayerData(name, playerId, isBedrock === true);
    return done;
  });
}
