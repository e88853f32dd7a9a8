import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type {
  ResourcePackChange,
  ResourcePackUploadProgress,
} from '#shared/types/contract/servers/resource-packs';
import type { StoredServer } from '#shared/types/server-record';
import { resourcePacks } from '../../../../../sandbox/stand-ins/resource-packs';
import { zipOf } from '../../../../../sandbox/zip';
import { setUpHost } from '../../../testing/host';
import type { WatchingWindow } from '../running/testing/window';

/** The system's store for secrets, or undefined while there is none. */
let secrets: Map<string, Uint8Array> | undefined;
// The store is looked up at each call, so a test can switch it on or off after the module was
// loaded. While `secrets` is undefined, reading, writing and deleting all fail, as on a system
// without a store.
vi.mock('@napi-rs/keyring', () => {
  const store = () => {
    if (!secrets) throw new Error('There is no store');
    return secrets;
  };
  return {
    AsyncEntry: class {
      constructor(
        _service: string,
        readonly name: string,
      ) {}
      getSecret = async () => store().get(this.name);
      setSecret = async (secret: Uint8Array) => void store().set(this.name, secret);
      deleteCredential = async () => store().delete(this.name);
    },
  };
});

const MB = 1024 * 1024;
const service = resourcePacks();
let host: Awaited<ReturnType<typeof setUpHost>>;
let folder: string;
let page: WatchingWindow;
let list: typeof import('../list');
let archive: string;

beforeAll(async () => {
  host = await setUpHost(service);
  ({ folder, page } = host);
  // Imported only after setUpHost has finished, because a static import would load these modules
  // before the host is there.
  const { registerResourcePackHandlers } = await import('.');
  list = await import('../list');
  registerResourcePackHandlers();
  archive = join(folder, 'Lanterns.zip');
  writeFileSync(archive, await packOf('Lanterns'));
});
afterAll(() => host.leave());
// Undoes delays and refusals that the previous test set, and empties the messages so that
// `changes` sees those of one test.
beforeEach(() => {
  service.behave();
  page.messages.length = 0;
});

const packOf = (description: string, files: Readonly<Record<string, Uint8Array>> = {}) =>
  zipOf({ 'pack.mcmeta': JSON.stringify({ pack: { pack_format: 15, description } }), ...files });

let count = 0;
/**
 * The given fields come last and can replace the defaults, even with undefined. The returned paths
 * still name the folder made here.
 */
async function addServer(fields: Partial<StoredServer> = {}, properties = '# Mine\nmotd=Hi') {
  const id = `server-${++count}`;
  const serverPath = join(folder, id);
  mkdirSync(serverPath);
  writeFileSync(join(serverPath, 'server.properties'), properties);
  await list.upsertServerInList({ id, name: id, serverPath, serverType: 'paper', ...fields });
  return { id, serverPath, copy: join(serverPath, '.vezorivarive', 'resource-pack.zip') };
}

/**
 * These requests go through the registered handlers, so a failure comes back as an answer with
 * `success: false` and does not throw.
 */
const upload = (serverId: string, filePath = archive) =>
  page.ask('resource-pack-upload', { serverId, filePath });
const check = (serverId: string) => page.ask('resource-pack-check-status', { serverId });
const remove = (serverId: string) => page.ask('resource-pack-remove', { serverId });
const packIn = async (serverId: string) => (await list.getServerRecord(serverId))?.resourcePack;
const idOf = async (serverId: string) => (await packIn(serverId))?.id ?? '';
const propertiesOf = ({ serverPath }: { serverPath: string }) =>
  readFileSync(join(serverPath, 'server.properties'), 'utf8');
const changes = () => page.received<ResourcePackChange>('resource-pack-changed').map(({ reason }) => reason);

it('keeps tokens in the store for secrets of the system, if there is one', async () => {
  secrets = new Map();
  const server = await addServer();
  await upload(server.id);
  // Read before the removal, because afterwards the record no longer has the id under which the
  // secret was stored.
  const id = await idOf(server.id);
  expect(String(Buffer.from(secrets.get(id) ?? ''))).toContain('token of');
  expect(readFileSync(join(folder, 'user-data', 'resource-pack-tokens.json'), 'utf8')).not.toContain(
    'token of',
  );
  await remove(server.id);
  expect([service.packs.has(id), secrets.size]).toEqual([false, 0]);
  // The tests after this one run without a store for secrets.
  secrets = undefined;
});

it('sets, replaces and removes the pack of a server', async () => {
  // The user's own require-resource-pack=true must survive the upload, which would add false only
  // if the key were absent.
  const server = await addServer({}, '# Mine\nrequire-resource-pack=true\nmotd=Hi');
  const answer = (await upload(server.id)) as { pack: { id: string; url: string; sha1: string } };
  expect(answer).toMatchObject({ success: true, replaced: false, pack: { packName: 'Lanterns' } });
  const { id, url, sha1 } = answer.pack;
  // The settings need the id in lower case with dashes: 0123456789ABCDEF0123456789ABCDEF becomes
  // 01234567-89ab-cdef-0123-456789abcdef.
  const uuid = id.toLowerCase().replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
  // The user's lines keep their place and the new ones follow at the end. The prompt is added
  // because the settings had none.
  expect(propertiesOf(server)).toBe(`# Mine
require-resource-pack=true
motd=Hi
resource-pack=${url}
resource-pack-sha1=${sha1}
resource-pack-id=${uuid}
resource-pack-prompt={"text":"This server uses a custom resource pack."}`);
  expect(readFileSync(server.copy).equals(readFileSync(archive))).toBe(true);
  expect(service.packs.get(id)?.archive.equals(readFileSync(archive))).toBe(true);

  expect(await upload(server.id)).toMatchObject({ success: true, replaced: true });
  // No game is running here, so the replaced pack is deleted by the time the upload answers.
  expect(service.packs.has(id)).toBe(false);
  const second = await idOf(server.id);
  expect(await remove(server.id)).toEqual({ success: true });
  // The removal takes out all five pack keys, including the require-resource-pack line that was
  // there before the first upload.
  expect(propertiesOf(server)).toBe('# Mine\nmotd=Hi');
  expect([service.packs.has(second), existsSync(server.copy), await packIn(server.id)]).toEqual([
    false,
    false,
    undefined,
  ]);
  // Setting and replacing a pack send no change message; only the removal does.
  expect(changes()).toEqual(['removed-by-user']);
  expect(await remove(server.id)).toMatchObject({ error: 'This server has no resource pack configured.' });
  // The token allows deleting the pack, so it must stay secret.
  expect(JSON.stringify(page.messages)).not.toContain('token of');
  expect(readFileSync(join(folder, 'user-data', 'servers.json'), 'utf8')).not.toContain('token of');
});

it('keeps a replaced pack for the players of a running game until its next start', async () => {
  const { setCachedServerStatus } = await import('../live');
  const server = await addServer();
  await upload(server.id);
  const id = await idOf(server.id);
  // Players of a running game may still need the address of the old pack, so its deletion has to
  // wait while the server is online.
  setCachedServerStatus({ serverId: server.id, status: 'online' });
  expect(await upload(server.id)).toMatchObject({ success: true, replaced: true });
  expect(service.packs.has(id)).toBe(true);
  setCachedServerStatus({ serverId: server.id, status: 'starting' });
  // Waits, because setting the status does not return a promise for the deletion that it causes.
  await vi.waitFor(() => expect(service.packs.has(id)).toBe(false));
});

it('forgets no pack while the drive of its server is disconnected', async () => {
  const server = await addServer();
  await upload(server.id);
  const pack = await packIn(server.id);
  // Renaming the folder acts as the disconnected drive: the record keeps a path that no longer
  // exists.
  renameSync(server.serverPath, join(folder, 'unplugged'));
  const hosted = service.packs.get(pack?.id ?? '');
  const failure = { code: 'serverFolderMissing' };
  expect(await remove(server.id)).toMatchObject({ success: false, failure });
  expect(await upload(server.id)).toMatchObject({ success: false, failure });
  // An expired pack without a copy would normally be cleared. The folder check has to fail first,
  // or the missing drive would look like a missing copy.
  if (hosted) hosted.status = 'expired';
  expect(await check(server.id)).toMatchObject({ success: false, failure });
  expect([await packIn(server.id), service.packs.has(pack?.id ?? ''), changes()]).toEqual([pack, true, []]);
});

it('offers the pack again when the settings were made anew', async () => {
  const server = await addServer();
  await upload(server.id);
  const offered = propertiesOf(server);
  // The key is present but empty, which must count as not offering a pack.
  writeFileSync(join(server.serverPath, 'server.properties'), 'motd=Hi\nresource-pack=\n');
  const { offerPack } = await import('.');
  await offerPack((await list.getServerRecord(server.id)) as StoredServer);
  // The expected line is taken from the settings as they were after the upload, so it includes the
  // address of the same hosted pack.
  expect(propertiesOf(server)).toContain(/^resource-pack=.+$/m.exec(offered)?.[0]);
});

it('uploads a large pack in parts', async () => {
  const server = await addServer();
  const large = join(folder, 'large.zip');
  // Random bytes do not compress, so the archive is slightly larger than 50 MB and needs a second,
  // very small part.
  writeFileSync(large, await packOf('Large', { noise: randomBytes(50 * MB) }));
  expect(await upload(server.id, large)).toMatchObject({ success: true });
  const told = page.received<ResourcePackUploadProgress>('resource-pack-upload-progress');
  const size = readFileSync(large).length;
  const common = { serverId: server.id, total: size };
  expect(told).toEqual([
    { ...common, phase: 'preparing', loaded: 0 },
    { ...common, phase: 'uploading', loaded: 50 * MB, partIndex: 1, partCount: 2 },
    { ...common, phase: 'uploading', loaded: size, partIndex: 2, partCount: 2 },
    { ...common, phase: 'finalizing', loaded: size },
  ]);
  // Equal bytes show that the parts were joined completely and in the right order.
  expect(service.packs.get(await idOf(server.id))?.archive.equals(readFileSync(large))).toBe(true);
});

it('cancels an upload, and allows one upload at a time', async () => {
  const server = await addServer();
  const cancel = () => page.ask('resource-pack-upload-cancel', { serverId: server.id });
  expect(await cancel()).toEqual({ success: true, wasRunning: false });
  // Holds the answer to the part back for a minute, so the upload is still running when the second
  // request and the cancellation arrive.
  service.behave({ route: 'PUT /v1/uploads/:upload/parts/:number', delayMs: 60_000 });
  const before = service.requests.length;
  const running = upload(server.id);
  // Once a part is being sent, the upload has been opened at the service, so there is something to
  // abort.
  await vi.waitFor(() => expect(service.requests.at(-1)?.method).toBe('PUT'));
  expect(await upload(server.id)).toMatchObject({
    error: 'A resource pack upload is already in progress for this server.',
  });
  expect(await cancel()).toEqual({ success: true, wasRunning: true });
  expect(await running).toEqual({ success: false, cancelled: true });
  // The abort request may reach the service after the cancelled upload has already answered.
  await vi.waitFor(() =>
    expect(service.requests.slice(before).some(({ path }) => path.endsWith('/abort'))).toBe(true),
  );
  expect(propertiesOf(server)).toBe('# Mine\nmotd=Hi');
});

it.each([
  [
    'a Bedrock server',
    { serverType: 'bedrock' },
    'Resource packs are only supported on Minecraft Java servers.',
  ],
  ['no folder', { serverPath: undefined }, 'The server folder could not be found.'],
] as const)('does not upload a pack for a server that is or has %s', async (_, fields, error) => {
  const { id } = await addServer(fields);
  const before = service.requests.length;
  expect(await upload(id)).toMatchObject({ success: false, error });
  // An unchanged log shows that the server was refused before the service was contacted.
  expect(service.requests.length).toBe(before);
});

it('changes nothing when the service refuses', async () => {
  const server = await addServer();
  // The wait of 90 seconds is 1.5 minutes, which the message rounds up to 2.
  service.behave({ refuse: 507, headers: { 'retry-after': '90' } });
  expect(await upload(server.id)).toMatchObject({
    success: false,
    error: 'Storage capacity reached on the pack service — please retry in ~2 minutes.',
  });
  expect([propertiesOf(server), await packIn(server.id)]).toEqual(['# Mine\nmotd=Hi', undefined]);
  service.behave();
  await upload(server.id);
  const offered = propertiesOf(server);
  // The hosted pack is deleted first, so this refusal must stop the removal before it touches the
  // settings.
  service.behave({ refuse: 500 });
  expect(await remove(server.id)).toMatchObject({ success: false, error: 'Delete failed (HTTP 500).' });
  expect(propertiesOf(server)).toBe(offered);
});

it('uploads an expired pack again from its copy, and removes a deleted one', async () => {
  const server = await addServer();
  await upload(server.id);
  const first = await idOf(server.id);
  // Reads the id at each call, because a renewed pack has a different one.
  const expire = async (status: 'expired' | 'removed') => {
    const pack = service.packs.get(await idOf(server.id));
    if (pack) pack.status = status;
  };
  await check(server.id);
  // An active pack needs no action, so the user is told nothing.
  expect(changes()).toEqual([]);

  await expire('expired');
  expect(await check(server.id)).toEqual({ success: true });
  const renewed = await packIn(server.id);
  // The file name now comes from the local copy, while the pack keeps the name that the user
  // knows.
  expect(renewed).toMatchObject({
    fileName: 'resource-pack.zip',
    packName: 'Lanterns',
    localPath: server.copy,
  });
  expect(renewed?.id).not.toBe(first);
  expect(propertiesOf(server)).toContain(`resource-pack=${renewed?.url}\n`);

  // A pack removed by the operators is cleared although its local copy exists; only an expired one
  // is uploaded again.
  await expire('removed');
  await check(server.id);
  expect([propertiesOf(server), await packIn(server.id)]).toEqual(['# Mine\nmotd=Hi', undefined]);

  await upload(server.id);
  await expire('expired');
  // Without the copy there is nothing to upload, so the expired pack is cleared.
  rmSync(server.copy);
  await check(server.id);
  expect(changes()).toEqual(['reuploaded', 'removed-by-admin', 'expired-cleared']);
});

it('keeps the new pack when the status of the old one arrives late', async () => {
  const server = await addServer();
  await upload(server.id);
  const old = service.packs.get(await idOf(server.id));
  if (old) old.status = 'removed';
  // Delays the status by 500 ms, so that the second upload can replace the record while the check
  // still waits for the old pack.
  service.behave({ route: 'GET /v1/packs/:id/status', delayMs: 500 });
  const checked = check(server.id);
  await upload(server.id);
  await checked;
  expect(await packIn(server.id)).toBeDefined();
  expect(changes()).toEqual([]);
});

it('does not delete a hosted pack that a copy of the server uses', async () => {
  const server = await addServer();
  await upload(server.id);
  const resourcePack = await packIn(server.id);
  // The record is taken over as it is, so both servers name the same hosted pack and the same
  // localPath in the first server's folder.
  const copied = await addServer({ resourcePack });
  const id = resourcePack?.id ?? '';
  await remove(copied.id);
  // Another server still has the pack's id, so the hosted pack stays. The first server's file
  // stays too, because the removal derives the path from the copied server's own folder.
  expect([service.packs.has(id), existsSync(server.copy)]).toEqual([true, true]);
  await remove(server.id);
  // With the last server that uses it, the hosted pack goes as well.
  expect(service.packs.has(id)).toBe(false);
});

it('deletes a pack whose token an earlier version saved in the list', async () => {
  const server = await addServer();
  await upload(server.id);
  const pack = await packIn(server.id);
  // Removes the token file and puts the token into the record instead, which gives the state that
  // the check has to convert.
  rmSync(join(folder, 'user-data', 'resource-pack-tokens.json'));
  if (pack) {
    await list.updateServerInList(server.id, {
      resourcePack: { ...pack, deleteToken: service.packs.get(pack.id)?.token },
    });
  }
  await check(server.id);
  // The check must take the token out of the record and leave the other fields as they were.
  expect(await packIn(server.id)).toEqual(pack);
  await remove(server.id);
  // Deleting at the service requires the token, so this shows that it was moved and not lost.
  expect(service.packs.has(pack?.id ?? '')).toBe(false);
});
