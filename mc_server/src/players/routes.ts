import type { FastifyInstance } from 'fastify';
import { Refusal } from '../refusal';
import { readJsonList } from './lists';
import { checkedName, deletePlayerData, modifyPlayerList } from './players';

const done = { success: true };

export function registerPlayerRoutes(app: FastifyInstance): void {
  app.get('/players/whitelist', async () => ({
    players: [...(await readJsonList('whitelist.json')), ...(await readJsonList('allowlist.json'))],
  }));
  app.get('/players/ops', async () => ({
    players: [...(await readJsonList('ops.json')), ...(await readJsonList('permissions.json'))],
  }));
  app.get('/players/banned', async () => ({ players: await readJsonList('banned-players.json') }));

  app.post<{ Body: { command?: unknown; isBedrock?: unknown } }>('/players/modify', async ({ body }) => {
    const { command, isBedrock } = body;
    if (typeof command !== 'string' || command === '') throw new Refusal(400, 'command required');
    await modifyPlayerList(command, isBedrock === true);
    return done;
  });

  app.delete<{ Params: { playerName: string }; Body: { playerId?: unknown; isBedrock?: unknown } }>(
    '/players/:playerName',
    async ({ params, body: { playerId, isBedrock } }) => {
      if (typeof playerId !== 'string' || playerId === '') throw new Refusal(400, 'playerId required');
      await deletePlayerData(checkedName(params.playerName), playerId, isBedrock === true);
      return done;
    },
  );
}
