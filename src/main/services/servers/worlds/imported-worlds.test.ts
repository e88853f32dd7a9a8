/*
 * Creates real servers from a Java world folder, a `.mcworld` archive and a Bedrock world folder,
 * and checks that each comes online with the player's data. A marker file planted in each source
 * must turn up in the new server's folder, and the server log must name the world. The cases share
 * one setup and run at the same time, so each has its own server id.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { AcceptedWorld } from '#shared/types/contract/servers/worlds';
import type { ServerType } from '#shared/types/server-record';
import { bedrockWorldFiles, javaWorldFiles, putFiles } from '../../../../../sandbox/worlds';
import { zipOf } from '../../../../../sandbox/zip';
import { setUpCreations } from '../creation/testing/setup';
import { checkBedrockWorld } from './bedrock-world';
import { checkJavaWorld } from './java-world';

let setup: Awaited<ReturnType<typeof setUpCreations>>;
beforeAll(async () => {
  setup = await setUpCreations();
});
// The arrow function delays the access to `setup`, which has no value until `beforeAll` has run.
afterAll(() => setup.leave());

const MARKER = 'what the player has built';

it('runs a server with the imported world of the player', { timeout: 120_000 }, async () => {
  const java = putFiles(setup.place('saves', 'Harbour: Town'), {
    ...javaWorldFiles({ version: '1.21.1' }),
    'data/marker.dat': MARKER,
  });
  const bedrock = { ...bedrockWorldFiles({ name: 'Castle' }), 'db/marker.ldb': MARKER };
  const archive = setup.place('Keep.mcworld');
  writeFileSync(archive, await zipOf(bedrock));
  // The checks start while this array is built and are awaited in each case below. Marker paths
  // are relative to the server folder. The archive world is named `Keep` after its file, although
  // the world inside is called `Castle`; the folder `x1y2=` takes the name `Castle` from its
  // content.
  const cases: readonly (readonly [ServerType, Promise<AcceptedWorld>, marker: string])[] = [
    ['vanilla', checkJavaWorld(java), 'Harbour: Town/data/marker.dat'],
    ['bedrock', checkBedrockWorld(archive), 'worlds/Keep/db/marker.ldb'],
    ['bedrock', checkBedrockWorld(putFiles(setup.place('x1y2='), bedrock)), 'worlds/Castle/db/marker.ldb'],
  ];
  await Promise.all(
    cases.map(async ([serverType, accepted, marker], index) => {
      const id = `own-world-${index}`;
      const isBedrock = serverType === 'bedrock';
      const { worldPath, worldName } = await accepted;
      const result = await setup.create(
        setup.request(id, {
          ...{ serverType, worldPath, worldName, importedWorld: true },
          ...(isBedrock && { selectedMinecraftVersion: undefined }),
        }),
      );
      expect(result).toMatchObject({ success: true });
      const server = setup.place('servers', id);
      expect(readFileSync(join(server, marker), 'utf8')).toBe(MARKER);
      expect(setup.runtime.getCachedServerStatus(id)).toMatchObject({ status: 'online' });
      // The game uses this world.
      const log = setup.runtime.getLogCacheForServer(id).join('\n');
      // The copied marker alone would not show this: a server could come online with a newly
      // created world and leave the imported one unused beside it.
      expect(log).toContain(isBedrock ? `Level Name: ${worldName}` : `Preparing level "${worldName}"`);
    }),
  );
});
