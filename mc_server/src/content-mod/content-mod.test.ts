import { readdirSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { stubHome } from '#node/testing/machine';
import { contentDelivery } from '../../../sandbox/stand-ins/content-delivery';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { syncContentMod, syncGeyserAssets } from '.';

const catalogue = modrinth();
const delivery = contentDelivery();
const setup = setUpJars(catalogue, delivery);

// The download cache lies in the home folder, so a home within the test's folder keeps the real
// one out of play. The release is set back because a test below raises it.
beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
  stubHome(join(setup.folder, 'home'));
  delivery.current.release = '1.4.0';
});

const files = () => tree(setup.serverDir);

describe('the content mod', () => {
  const sync = (serverType: string, isEnabled = true, mcVersion = '1.21.1') =>
    syncContentMod({ serverType, mcVersion, isEnabled });
  const cache = () => join(setup.folder, 'home/.vezorivarive/content-mod-cache');
  const MOD = 'mods/vezorivarive-content-mod.jar';

  test('is downloaded once for all servers of the user, and replaces an older build', async () => {
    // Only the first file is an older build for 1.21.1. After the prefix `fabric-1.21.1-` the
    // second still has a hyphen, in `rc1-Older123.jar`, which marks it as a build for another game
    // version, so it stays.
    put(cache(), {
      'fabric-1.21.1-Older123.jar': '',
      'fabric-1.21.1-rc1-Older123.jar': '',
    });
    put(setup.serverDir, { 'mods/vezorivarive-content-mod.tmp.jar': 'left over' });
    await sync('fabric');
    expect(Object.keys(files())).toEqual([MOD, 'vezorivarive/content-mod.json']);
    expect(readdirSync(cache()).sort()).toEqual([
      'fabric-1.21.1-VCntFab2.jar',
      'fabric-1.21.1-rc1-Older123.jar',
    ]);

    const fetched = tree(cache())['fabric-1.21.1-VCntFab2.jar'];
    expect(files()[MOD]).toBe(fetched);

    const path = join(setup.serverDir, MOD);
    utimesSync(path, 1e9, 1e9);
    // Quilt takes the same build as Fabric, so the jar comes from the cache. `utimesSync` counts
    // in seconds and `mtimeMs` in milliseconds, hence 1e9 and 1e12.
    await sync('quilt');
    expect(statSync(path).mtimeMs).toBe(1e12); // unchanged, so the file sync does not upload it again
    put(setup.serverDir, { [MOD]: 'damaged' });
    await sync('quilt');
    expect(files()[MOD]).toBe(fetched);
    // The damaged jar was also replaced from the cache: three syncs, one download.
    expect(catalogue.requests.filter(({ path }) => path.startsWith('/data/'))).toHaveLength(1);
  });

  test.each([
    ['the catalogue is away', { refuse: 503 }, '1.21.1', /503/],
    [
      'the download breaks off',
      { cutAfter: 9, route: 'GET /data/:project/versions/:id/:file' },
      '1.21.1',
      /broke off/,
    ],
    ['there is none for the game', {}, '1.19', 'no Quorl Content for Minecraft 1.19 (fabric)'],
  ])('stays unchanged when %s', async (_, behaviour, version, failure) => {
    put(setup.serverDir, { [MOD]: 'of before' });
    catalogue.behave(behaviour);
    await expect(sync('fabric', true, version)).rejects.toThrow(failure);
    // The note about the mod's use is written even when the update fails, because the old jar is
    // still there. An exact comparison would trip over that extra file.
    expect(files()).toMatchObject({ [MOD]: 'of before' });
  });

  test('is removed when it is disabled, if the server type supports it', async () => {
    const mods = { [MOD]: '', 'plugins/vezorivarive-content-mod.jar': '', 'mods/mine.jar': '' };
    put(setup.serverDir, mods);
    // These types have no build of the mod, so the sync returns before it removes anything. For
    // `paper` it clears both folders, not just `plugins`.
    for (const type of ['neoforge', 'bedrock', '']) await sync(type, false);
    expect(files()).toEqual(mods);
    await sync('paper', false);
    expect(files()).toEqual({ 'mods/mine.jar': '' });
  });
});

describe('the items for Bedrock players', () => {
  const FOLDER = 'plugins/Geyser-Spigot';
  const PACK = `${FOLDER}/packs/vezorivariveitems-bedrock.zip`;
  const MAPPINGS = `${FOLDER}/custom_mappings/vezorivariveitems-geyser-mappings.json`;
  const BLOCKS = `${FOLDER}/custom_mappings/vezorivariveitems-geyser-block-mappings.json`;
  const STATE = `${FOLDER}/.quorl-geyser-assets.json`;
  const mine = { [`${FOLDER}/packs/mine.zip`]: 'mine' };

  test('are downloaded when they are new or missing, and removed with the mod', async () => {
    // The state remembers an etag for a pack that does not exist. Sending it could bring the
    // answer "not modified" and leave the pack missing, so the first request must carry no
    // `if-none-match`.
    put(setup.serverDir, { ...mine, [STATE]: '{"v":1,"pack":{"etag":"of a file that is gone"}}' });
    await syncGeyserAssets('paper', true);
    expect(Object.keys(files()).sort()).toEqual([STATE, BLOCKS, MAPPINGS, ...Object.keys(mine), PACK].sort());
    expect(delivery.requests[0]?.headers).not.toHaveProperty('if-none-match');

    const before = files();
    await syncGeyserAssets('paper', true);
    expect(files()).toEqual(before);
    // Three things come together: an emptied file, a new release and a single refused request. The
    // sync has to get past the refusal and still bring all three files to 1.5.0.
    put(setup.serverDir, { [MAPPINGS]: '' });
    delivery.current.release = '1.5.0';
    delivery.behave({ refuse: 503, route: 'GET /:file', times: 1 });
    await syncGeyserAssets('paper', true);
    for (const path of [PACK, MAPPINGS, BLOCKS]) expect(files()[path]).toContain('1.5.0');

    await syncGeyserAssets('paper', false);
    // The state file goes too, while the user's own pack in the same folder stays.
    expect(files()).toEqual(mine);
  });

  test('stay unchanged while the download service is unavailable', async () => {
    await syncGeyserAssets('paper', true);
    const before = files();
    // Without `times` the refusal lasts, so the sync gives up with the address and the status, and
    // the files of the earlier sync remain, including the state.
    delivery.behave({ refuse: 503 });
    await expect(syncGeyserAssets('paper', true)).rejects.toThrow(
      `GET ${delivery.url}/vezorivariveitems-bedrock.zip -> 503`,
    );
    expect(files()).toEqual(before);
  });
});
