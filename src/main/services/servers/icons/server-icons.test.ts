/*
 * Drives the icon handlers through a simulated window and checks the resulting files on disk. The
 * tests share one host, folder and server list, so each server needs an id of its own, and servers
 * from earlier tests are still listed when the season changes in the last one. Pictures are
 * generated from repeated pixel values, which lets the expected result be built the same way and
 * compared exactly.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { decodePng, encodePng, type Picture } from '#node/png';
import { stubHome } from '#node/testing/machine';
import type { StoredServer } from '#shared/types/server-record';
import type { Desktop } from '../../../shell';
import { setUpHost } from '../../../testing/host';
import type { WatchingWindow } from '../running/testing/window';
import { toIconSize } from './icon-picture';

let host: Awaited<ReturnType<typeof setUpHost>>;
let folder: string;
let page: WatchingWindow;
let list: typeof import('../list');
beforeAll(async () => {
  host = await setUpHost();
  ({ folder, page } = host);
  stubHome(folder);
  // The modules are loaded after the host and the home folder are set up, so whatever they read
  // while loading belongs to the test.
  const { registerSeasonalIconHandlers } = await import('../../app/seasonal-icon');
  const { registerServerIconHandlers } = await import('.');
  list = await import('../list');
  registerSeasonalIconHandlers({ mainWindow: () => undefined, desktop: {} as Desktop });
  registerServerIconHandlers();
});
afterAll(() => host.leave());

const iconOf = (id: string) => join(folder, id, 'server-icon.png');

/**
 * Writes the icon file directly, without the handlers, so a test can start from damaged or
 * oversized files. Without an icon the folder stays empty.
 */
async function addServer(id: string, icon?: Uint8Array | string, fields: Partial<StoredServer> = {}) {
  const serverPath = join(folder, id);
  await mkdir(serverPath);
  if (icon !== undefined) await writeFile(iconOf(id), icon);
  await list.upsertServerInList({ id, name: id, serverPath, ...fields });
  return serverPath;
}

const shown = (id: string) => page.ask('get-server-icon-as-data-uri', join(folder, id));
const dataUri = (icon: Buffer) => `data:image/png;base64,${icon.toString('base64')}`;

/**
 * Repeats the given values over the whole picture: four numbers give a single colour, eight give
 * two alternating pixels.
 */
const plain = (width: number, height: number, rgba: readonly number[]): Picture => ({
  width,
  height,
  rgba: Uint8Array.from({ length: width * height * 4 }, (_, at) => rgba[at % rgba.length] as number),
});
const RED = [255, 0, 0, 255];

it('gives the window access only to icons of servers', async () => {
  const secret = join(folder, 'secret.png');
  const icon = encodePng(plain(64, 64, RED));
  const wide = encodePng(plain(128, 64, RED));
  await writeFile(secret, icon);
  await addServer('own', icon);
  expect(await shown('own')).toBe(dataUri(icon));
  // The new file has another size, so its version differs and the data URI sent before is not
  // reused. The picture is not square and is still shown unchanged, because reading does not
  // convert.
  await writeFile(iconOf('own'), wide);
  expect(await shown('own')).toBe(dataUri(wide));

  const inner = await addServer('link-inside');
  await writeFile(join(inner, 'winter.png'), icon);
  // A link is allowed as long as its real path stays inside the server's folder.
  await symlink('winter.png', iconOf('link-inside'));
  expect(await shown('link-inside')).toBe(dataUri(icon));

  await addServer('none');
  // The picture itself is valid, but the extra 300 KB exceed the limit of 256 KB for an icon file.
  await addServer('huge', Buffer.concat([icon, Buffer.alloc(300 * 1024)]));
  const gigabytes = Buffer.from(icon);
  // Bytes 16 and 20 of a PNG file hold its width and height. The file stays small, so the limit on
  // its size does not catch it, and only its header tells how large the decoded picture would be.
  gigabytes.writeUInt32BE(22_000, 16);
  gigabytes.writeUInt32BE(22_000, 20);
  await addServer('gigabytes', gigabytes);
  await addServer('link-outside');
  // The target lies in the parent of the server's folder, so its real path does not begin with
  // that folder.
  await symlink(secret, iconOf('link-outside'));
  // Listed and with a valid icon, but the "~" in its path is enough to refuse reading.
  await addServer('~short', icon);
  // Has a valid icon, but was never added to the list.
  await mkdir(join(folder, 'no-server'));
  await writeFile(iconOf('no-server'), icon);
  for (const id of ['none', 'huge', 'gigabytes', 'link-outside', '~short', 'no-server']) {
    expect([id, await shown(id)]).toEqual([id, null]);
  }
});

it('converts any picture to an icon', async () => {
  const [black, clear] = [
    [0, 0, 0, 255],
    [0, 255, 0, 0],
  ];
  const pixel = ({ width, rgba }: Picture, x: number, y: number) => [
    ...rgba.subarray((y * width + x) * 4, (y * width + x) * 4 + 4),
  ];
  // The shorter side is 1, so column 31 reads source pixel floor(0.5 + 31 / 64) = 0, which is red,
  // and column 32 reads pixel 1, which is black. Row 63 must still read source row 0.
  const small = toIconSize({ width: 2, height: 1, rgba: Uint8Array.from([...RED, ...black]) });
  expect([small.width, small.height, pixel(small, 0, 63)]).toEqual([64, 64, RED]);
  // The left and right quarters of the picture are cropped.
  const wide = plain(
    256,
    128,
    [...Array(64).fill(black), ...Array(128).fill(RED), ...Array(64).fill(black)].flat(),
  );
  expect(toIconSize(wide)).toEqual(plain(64, 64, RED));
  // Each icon pixel covers two red and two transparent green pixels. Green has no weight, so red
  // stays 255, and the opacity is 510 / 4 = 127.5, rounded to 128.
  const halfClear = toIconSize(plain(128, 128, [...RED, ...clear]));
  expect(pixel(halfClear, 32, 32)).toEqual([255, 0, 0, 128]);
});

it('saves a picture of the user as the icon of a server', async () => {
  const serverPath = await addServer('chosen');
  const outside = join(folder, 'outside.png');
  await writeFile(outside, 'outside');
  // The icon starts as a link to a file outside. Saving must replace the link and not write
  // through it, which would overwrite that file.
  await symlink(outside, iconOf('chosen'));
  const picture = join(folder, 'picture.png');
  await writeFile(picture, encodePng(plain(100, 80, RED)));
  const save = (inputImagePath: string, serverDirectory = serverPath) =>
    page.ask('save-server-icon', { inputImagePath, serverDirectory });

  const answer = await save(picture);
  const icon = await readFile(iconOf('chosen'));
  expect(decodePng(icon)).toEqual(plain(64, 64, RED));
  expect(answer).toEqual({ success: true, iconDataUri: dataUri(icon) });
  expect(await readFile(outside, 'utf8')).toBe('outside');

  const damaged = join(folder, 'damaged.png');
  // The first 60 bytes still contain the header with an acceptable size, so the failure comes from
  // decoding.
  await writeFile(damaged, (await readFile(picture)).subarray(0, 60));
  const huge = join(folder, 'huge.png');
  // The longer side alone decides: 4096 exceeds 2048, although the picture is only one pixel high.
  await writeFile(huge, encodePng(plain(4096, 1, RED)));
  const refusals: [picture: string, reason: string, server?: string][] = [
    [folder, 'Input image does not exist or is not a file'],
    [join(folder, 'missing.png'), 'Input image does not exist or is not a file'],
    [damaged, ''],
    [huge, 'The picture is larger than 2048 × 2048 pixels'],
    [picture, 'Invalid server directory path', folder],
  ];
  for (const [path, reason, server] of refusals) {
    expect(await save(path, server)).toMatchObject({
      success: false,
      error: expect.stringContaining(reason),
    });
  }
  // None of the refused pictures may have touched the icon saved before.
  expect(await readFile(iconOf('chosen'))).toEqual(icon);

  expect(await save(picture, await addServer('~Lobby~'))).toMatchObject({ success: true });
  expect(decodePng(await readFile(iconOf('~Lobby~')))).toEqual(plain(64, 64, RED));

  // The server stays in the list, so the request passes the path check and must fail because of
  // the missing folder.
  await rm(serverPath, { recursive: true });
  expect(await save(picture)).toMatchObject({ failure: { code: 'serverFolderMissing' } });
  expect(existsSync(serverPath)).toBe(false);
  // An empty folder may be the place of a disconnected drive. With an icon in it, it would look like the server.
  const place = await addServer('unplugged', undefined, { lastStartedAt: 1 });
  // The empty folder of "~Lobby~" accepted an icon above. Here lastStartedAt shows that the server
  // has already run, so an empty folder means that its files are away.
  expect(await save(picture, place)).toMatchObject({ failure: { code: 'serverFilesAway' } });
  expect(existsSync(iconOf('unplugged'))).toBe(false);
});

it('updates only default icons to the season', async () => {
  const untouched = await addServer('untouched');
  const own = encodePng(plain(64, 64, RED));
  expect(await page.ask('save-default-server-icon', untouched)).toEqual({ success: true });
  const usual = await readFile(iconOf('untouched'));
  expect(decodePng(usual)).toMatchObject({ width: 64, height: 64 });
  const paper = await addServer('paper', undefined, { serverType: 'paper' });
  await page.ask('save-default-server-icon', paper);
  expect(await readFile(iconOf('paper'))).not.toEqual(usual);
  await addServer('own-file', own);
  // Part of a default icon is not equal to any default icon, so it counts as the user's own file.
  await addServer('damaged', usual.subarray(0, 100));
  // The file is a default icon, but the icon stored in the list marks it as chosen, which must
  // win.
  await addServer('chosen-default', usual, { icon: dataUri(usual) });
  // The application's own picture was a default icon of earlier versions and must be recognised as
  // one.
  await addServer('from-picture', await readFile('resources/icons/default.png'));
  await addServer('without');

  await page.ask('app:set-seasonal-icon', { variant: 'xmas' });
  // Saved after the change of season, this icon provides the expected bytes for the servers that
  // are updated in the background.
  await page.ask('save-default-server-icon', await addServer('fresh'));
  const xmas = await readFile(iconOf('fresh'));
  expect(xmas).not.toEqual(usual);
  // The answer to the request does not wait for the update, so the file is polled. Servers are
  // updated one after another, and this one was added after "untouched" and "paper".
  await vi.waitFor(async () => expect(await readFile(iconOf('from-picture'))).toEqual(xmas), 20_000);
  expect(await readFile(iconOf('untouched'))).toEqual(xmas);
  expect(await readFile(iconOf('own-file'))).toEqual(own);
  expect(await readFile(iconOf('damaged'))).toEqual(usual.subarray(0, 100));
  expect(await readFile(iconOf('chosen-default'))).toEqual(usual);
  expect(existsSync(iconOf('without'))).toBe(false);
  const updated = page.received<{ serverId: string }>('server-icon-changed').map(({ serverId }) => serverId);
  // "fresh" is absent because its icon already matched the season, and an unchanged icon sends no
  // message.
  expect(updated.sort()).toEqual(['from-picture', 'paper', 'untouched']);

  // Without a variant the season returns to the default. The winter icon must be recognised as a
  // default icon too, or it would stay forever.
  await page.ask('app:set-seasonal-icon', {});
  await vi.waitFor(async () => expect(await readFile(iconOf('fresh'))).toEqual(usual), 20_000);
});
