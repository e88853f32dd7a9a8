import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { AcceptedWorld } from '#shared/types/contract/servers/worlds';
import type { ServerType } from '#shared/types/server-record';
import { bedrockWorldFiles, javaWorldFiles, putFiles } from '../../../../../sandbox/worlds';
import { zipOf } from '../../../../../sandbox/zip';
import { stageCreations } from '../creation/testing/stage';
import { checkBedrockWorld } from './bedrock-world';
import { checkJavaWorld } from './java-world';

let stage: Awaited<ReturnType<typeof stageCreations>>;
beforeAll(async () => {
  stage = await stageCreations();
});
afterAll(() => stage.leave());

const MARKER = 'what the player has built';

it('runs a server with the imported world of the player', { timeout: 120_000 }, async () => {
  const java = putFiles(stage.place('saves', 'Harbour: Town'), {
    ...javaWorldFiles({ version: '1.21.1' }),
    'data/marker.dat': MARKER,
  });
  const bedrock = { ...bedrockWorldFiles({ name: 'Castle' }), 'db/marker.ldb': MARKER };
  const archive = stage.place('Keep.mcworld');
  writeFileSync(archive, await zipOf(bedrock));
  const cases: readonly (readonly [ServerType, Promise<AcceptedWorld>, marker: string])[] = [
    ['vanilla', checkJavaWorld(java), 'Harbour: Town/data/marker.dat'],
    ['bedrock', checkBedrockWorld(archive), 'worlds/Keep/db/marker.ldb'],
    ['bedrock', checkBedrockWorld(putFiles(stage.place('x1y2='), bedrock)), 'worlds/Castle/db/marker.ldb'],
  ];
  await Promise.all(
    cases.map(async ([serverType, accepted, marker], index) => {
      const id = `own-world-${index}`;
      const isBedrock = serverType === 'bedrock';
      const { worldPath, worldName } = await accepted;
      const result = await stage.create(
        stage.request(id, {
          ...{ serverType, worldPath, worldName, importedWorld: true },
          ...(isBedrock && { selectedMinecraftVersion: undefined }),
        }),
      );
      expect(result).toMatchObject({ success: true });
      const server = stage.place('servers', id);
      expect(readFileSync(join(server, marker), 'utf8')).toBe(MARKER);
      expect(stage.runtime.getCachedServerStatus(id)).toMatchObject({ status: 'online' });
      // The game uses this world.
      const log = stage.runtime.getLogCacheForServer(id).join('\n');
      expect(log).toContain(isBedrock ? `Level Name: ${worldName}` : `Preparing level "${worldName}"`);
    }),
  );
});
