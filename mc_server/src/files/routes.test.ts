/*
 * Sends HTTP requests to a service that works on a real server folder, then compares both the
 * replies and the files left behind. A new service starts before each test and ends after it.
 * Comparing whole trees also reveals files that a request should not have created or touched.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { TestService } from '../testing/service';

const setup = setUpJars();
let service: TestService;

beforeEach(async () => {
  service = await TestService.start(setup.serverDir);
});
afterEach(async () => {
  await service.end();
});

const done = { status: 200, body: { success: true } };

test('properties and lists are replaced as a whole', async () => {
  expect(await service.get('/properties')).toEqual({ status: 200, body: { content: '' } });
  // Mixed line breaks, repeated blanks and a character outside ASCII would reveal any conversion
  // on the way to the disk and back.
  const content = '# mine\r\nmotd=  §a\n';
  expect(await service.request('PUT', '/properties', { content })).toEqual(done);
  expect((await service.get('/properties')).body).toEqual({ content });
  // `before` is the text that the sender believes is present. It differs from the file here, so
  // the request is refused and the file stays as it is; the matching one below is accepted.
  const late = { content: 'motd=Late', before: 'motd=Early' };
  expect(await service.request('PUT', '/properties', late)).toMatchObject({ status: 409 });
  expect((await service.get('/properties')).body).toEqual({ content });
  expect(await service.request('PUT', '/properties', { content, before: content })).toEqual(done);
  const list = { fileName: 'whitelist.json', data: [{ name: 'Mara' }] };
  expect(await service.request('PUT', '/files/json', list)).toEqual(done);
  // An absolute path is accepted when it resolves to a place inside the server folder. `plugins`
  // need not exist, because the path is resolved as text.
  const inner = { fileName: join(setup.serverDir, 'plugins/../ops.json'), data: [] };
  expect(await service.request('PUT', '/files/json', inner)).toEqual(done);
  // An empty text is still a string, so it empties the file instead of counting as missing
  // content.
  expect(await service.request('PUT', '/properties', { content: '' })).toEqual(done);
  expect(tree(setup.serverDir)).toEqual({
    'ops.json': '[]',
    'server.properties': '',
    'whitelist.json': '[\n  {\n    "name": "Mara"\n  }\n]',
  });
});

test('deletes the data of a player from the named world', async () => {
  // Another player in the same world, and the same player in another world. The request names no
  // world, so `world` is used.
  const kept = { 'world/playerdata/b.dat': '', 'other/playerdata/a.dat': '' };
  // In the order in which the service tries the paths, since the reply lists them in that order.
  const older = ['playerdata/a.dat', 'playerdata/a.dat_old', 'advancements/a.json', 'stats/a.json'];
  put(setup.serverDir, { ...kept, ...Object.fromEntries(older.map((path) => [`world/${path}`, ''])) });
  const remove = async () => (await service.request('DELETE', '/files/player-data', { playerId: 'a' })).body;
  const deleted = older.map((path) => join(setup.serverDir, 'world', path));
  expect(await remove()).toEqual({ success: true, deleted });
  // Files that are already gone are no error, so the request can be repeated.
  expect(await remove()).toEqual({ success: true, deleted: [] });
  expect(tree(setup.serverDir)).toEqual(kept);
});

test('returns the icon unchanged', async () => {
  expect(await service.get('/icon')).toEqual({ status: 404, body: { error: 'No server icon' } });
  const bytes = readFileSync('resources/icon.png');
  const headers = { ...service.headers, 'content-type': 'image/png' };
  // Sends the bytes as they are; without an argument the body is empty, which is refused and
  // leaves the stored icon in place.
  const send = (body?: Buffer) => fetch(`${service.url}/icon`, { method: 'PUT', headers, body });
  expect((await send(bytes)).status).toBe(200);
  expect(await (await send()).json()).toEqual({ error: 'PNG body required' });
  const icon = await fetch(`${service.url}/icon`, { headers });
  expect(icon.headers.get('content-type')).toBe('image/png');
  expect(Buffer.from(await icon.arrayBuffer())).toEqual(bytes);
});

test('changes nothing outside the folder', async () => {
  // These lie above the server folder, where the paths with `..` below would lead. From
  // `world/playerdata`, three steps up reach the parent of the server folder.
  const outside = { 'private.json': 'x', 'playerdata/a.dat': 'x' };
  put(setup.folder, outside);
  const incomplete = 'fileName and data array required';
  for (const [method, path, body, error] of [
    ['PUT', '/properties', {}, 'content required'],
    ['PUT', '/files/json', { fileName: 'ops.json', data: {} }, incomplete],
    ['PUT', '/files/json', { data: [] }, incomplete],
    ['PUT', '/files/json', { fileName: '../private.json', data: [] }, 'invalid fileName'],
    ['PUT', '/files/json', { fileName: join(setup.folder, 'private.json'), data: [] }, 'invalid fileName'],
    ['PUT', '/files/json', { fileName: '.', data: [] }, 'invalid fileName'],
    ['DELETE', '/files/player-data', {}, 'playerId required'],
    ['DELETE', '/files/player-data', { playerId: 'a', worldName: '..' }, 'invalid worldName'],
    ['DELETE', '/files/player-data', { playerId: '../../../playerdata/a' }, 'invalid playerId'],
  ] as const) {
    expect(await service.request(method, path, body)).toEqual({ status: 400, body: { error } });
  }
  // The server folder lies in this tree too, so this also proves that no refused request left a
  // file there.
  expect(tree(setup.folder)).toEqual(outside);
});
