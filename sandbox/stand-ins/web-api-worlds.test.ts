/*
 * Tests the routes for the files of shared worlds over HTTP, together with the database behind
 * them. An upload takes three steps: `presign-upload` gives out addresses, a PUT to each stores
 * the files, and `postsign-upload` makes them the newest version. `store` does the first two, so
 * that a test can delay, lose or repeat the third. The tests share one world and its history, so
 * each test that records versions uses batch minutes of its own.
 */
import { createHash } from 'node:crypto';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { HostedBackend, userIdOf } from '../backend';
import { addSharedWorld } from '../backend/shared-world';
import { webApi } from './web-api';
import { PRESIGN_KEY } from './web-api-worlds';

const cloud = new HostedBackend();
/**
 * Works on the same backend as the tests, so `cloud.query` sees what the requests have written.
 */
const site = webApi(undefined, cloud);
let [mara, oleg, world] = ['', '', ''];

/**
 * Goes with each `presign-upload` that should succeed. The row "of another application" below
 * checks that the request is refused without it.
 */
const KEY = { 'x-quorl-presign-key': PRESIGN_KEY };

/**
 * Posts to a route with the world's id filled in, and returns the HTTP status beside the fields of
 * the answer, so that one `toMatchObject` can check both.
 */
async function ask(token: string, name: string, body: object, headers: object = {}) {
  const answer = await fetch(`${site.url}/api/cloud/${name}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, ...headers },
    body: JSON.stringify({ server_id: world, ...body }),
  });
  const answerBody = (await answer.json()) as { readonly uploads?: unknown; readonly urls?: unknown };
  return { status: answer.status, ...answerBody };
}

/**
 * The minute has to be a single digit: 2 gives 10:02, and 10 would give an invalid time.
 */
const batch = (minute: number) => `2027-01-01T10:0${minute}:00.123+00:00`;

/** Uploads texts by name as one batch, without the post that makes the batch the newest version. */
async function store(timestamp: string, texts: Readonly<Record<string, string>>) {
  // `text.length` equals the size in bytes only because the texts are plain ASCII. The names end
  // in `.gz`, but the content is sent as it is.
  const files = Object.entries(texts).map(([name, text]) => ({
    filename: `${name}.gz`,
    size: text.length,
    checksum: createHash('sha1').update(text).digest('hex'),
  }));
  const { uploads } = await ask(mara, 'presign-upload', { timestamp, files }, KEY);
  // Expected in the order of `files`, because the loop below pairs addresses and texts by index.
  const addresses = uploads as readonly {
    readonly uploadUrl: string;
    readonly headers: Record<string, string>;
  }[];
  for (const [index, text] of Object.values(texts).entries()) {
    const { uploadUrl = '', headers } = addresses[index] ?? {};
    // One byte more than announced is refused, and the refusal must not use up the address: the
    // correct text still goes through it on the next line.
    expect((await fetch(uploadUrl, { method: 'PUT', headers, body: `${text}?` })).status).toBe(400);
    expect((await fetch(uploadUrl, { method: 'PUT', headers, body: text })).status).toBe(200);
  }
  // The body for `postsign-upload`, which the caller sends. The file names are without `.gz` here,
  // unlike in the request for the addresses.
  return {
    timestamp,
    folder_hash: timestamp,
    uploaded_files: Object.keys(texts).map((filename) => ({ filename })),
    deleted_files: [] as readonly object[],
  };
}

/**
 * `name` begins with the batch and ends in `.gz`, as the stored files are kept by version; the
 * world's id is put in front.
 */
async function download(name: string): Promise<string> {
  const keys = [`${world}/${name}`];
  const { urls } = await ask(mara, 'presign-download', { keys, expiresInSeconds: 60 });
  const [address] = urls as readonly { readonly url: string }[];
  return (await fetch(address?.url ?? '')).text();
}

/**
 * The current files with the minute of their batch, such as `{ 'world/level.dat': 2 }`. Rows
 * marked as deleted are left out, and of several rows for one name the newest counts.
 */
const live = async () => {
  const rows = await cloud.query<{ readonly file_name: string; readonly at: Date }>(
    `select file_name, max(last_uploaded) as at from files where server_id = $1 and deleted_at is null
      group by 1 order by 1`,
    [world],
  );
  return Object.fromEntries(rows.map(({ file_name, at }) => [file_name, at.getUTCMinutes()]));
};

beforeAll(async () => {
  await Promise.all([cloud.start(), site.start()]);
  const [owner, other] = [
    await cloud.accounts.open('mara@example.org'),
    await cloud.accounts.open('oleg@example.org'),
  ];
  [mara, oleg] = [owner.access_token, other.access_token];
  world = await addSharedWorld(cloud, 'mara@example.org');
});
afterAll(() => Promise.all([cloud.stop(), site.stop()]));

it('keeps every version of a world, and goes back to one that has a backup', async () => {
  const first = await store(batch(1), { 'world/level.dat': 'one', 'server.properties': 'old' });
  // Stored files alone are no version yet: nothing is live before the post.
  expect(await live()).toEqual({});
  expect(await ask(mara, 'postsign-upload', first)).toMatchObject({ status: 200 });
  // The restores below go back to this backup, and the last one fails once it is deleted.
  await cloud.query('insert into backups (server_id, "timestamp") values ($1, $2)', [world, batch(1)]);

  // Changes one file, adds one and deletes one. The deletion names the batch from which the
  // deleted file came.
  const second = {
    ...(await store(batch(2), { 'world/level.dat': 'two', 'world/new.dat': 'new' })),
    deleted_files: [{ relative_path: 'server.properties', last_uploaded: batch(1) }],
  };
  // With `late`, the client loses the connection before the request has had an effect, so the
  // first version is still live. `catchUp` then lets the request take effect.
  site.behave({ route: 'POST /api/cloud/postsign-upload', unanswered: 'late', times: 1 });
  await expect(ask(mara, 'postsign-upload', second)).rejects.toThrow();
  expect(await live()).toEqual({ 'server.properties': 1, 'world/level.dat': 1 });
  await site.catchUp();
  expect(await live()).toEqual({ 'world/level.dat': 2, 'world/new.dat': 2 });
  expect(await ask(mara, 'postsign-upload', second)).toMatchObject({ status: 200 }); // repeated

  const key = `${world}/${batch(1)}/world/level.dat.gz`;
  // The second key belongs to no stored file. It is left out of the answer and does not make the
  // whole request fail.
  const { urls } = await ask(mara, 'presign-download', { keys: [key, `${key}.no`], expiresInSeconds: 60 });
  const [address, ...others] = urls as readonly { readonly key: string; readonly url: string }[];
  expect([address?.key, others]).toEqual([key, []]);
  expect(await (await fetch(address?.url ?? '')).text()).toBe('one');
  // An address is valid for its own file only: with another name in it, the signature no longer
  // fits.
  expect((await fetch(address?.url.replace('level', 'other') ?? '')).status).toBe(403);

  // `backup_time` selects the version to return to, and `rollback_time` identifies the restore:
  // the same time again means a repeat, a new time means a new restore.
  const restore = { backup_time: batch(1), rollback_time: batch(3) };
  // Unlike `late`, `done` carries the request out and loses only the answer, so the restored files
  // are live below without `catchUp`.
  site.behave({ route: 'POST /api/cloud/rollback-server', unanswered: 'done', times: 1 });
  await expect(ask(mara, 'rollback-server', restore)).rejects.toThrow();
  expect(await ask(mara, 'postsign-upload', second)).toMatchObject({ status: 200 }); // a late repeat after a lost response
  expect(await live()).toEqual({ 'server.properties': 1, 'world/level.dat': 1 });
  const [row] = await cloud.query<{ readonly last_uploaded: Date }>('select * from multihost_servers');
  expect(row?.last_uploaded).toEqual(new Date(batch(1)));

  const played = await store(batch(4), { 'world/level.dat': 'played since' });
  expect(await ask(mara, 'postsign-upload', played)).toMatchObject({ status: 200 });
  expect(await ask(mara, 'rollback-server', restore)).toMatchObject({ status: 200 }); // a late repeat of the restore
  // Had the repeat restored again, `world/level.dat` would be back at 1 and what was played since
  // would be lost.
  expect(await live()).toEqual({ 'server.properties': 1, 'world/level.dat': 4 });

  expect(await ask(mara, 'delete-backup', { backup_time: batch(1) })).toMatchObject({ status: 200 });
  // The new time makes this a new restore, which needs the backup that was just deleted.
  const again = { ...restore, rollback_time: batch(5) };
  expect(await ask(mara, 'rollback-server', again)).toMatchObject({ status: 400 });
});

it('never changes a recorded version, even through an upload address that was issued earlier', async () => {
  const name = 'world/region.mca';
  // Gets an address now and returns a function that uploads to it later, so that the upload can
  // follow the recording of the version.
  const place = async (text: string) => {
    const checksum = createHash('sha1').update(text).digest('hex');
    const files = [{ filename: `${name}.gz`, size: text.length, checksum }];
    const { uploads } = await ask(mara, 'presign-upload', { timestamp: batch(6), files }, KEY);
    const [found] = uploads as readonly { uploadUrl: string; headers: Record<string, string> }[];
    return () => fetch(found?.uploadUrl ?? '', { method: 'PUT', headers: found?.headers, body: text });
  };
  const ruin = await place('ruined');
  const version = await store(batch(6), { [name]: 'as it was played' });
  expect(await ask(mara, 'postsign-upload', version)).toMatchObject({ status: 200 });
  // The response is not checked, because only the recorded content matters, whether the upload is
  // accepted or not.
  await ruin();
  expect(await ask(mara, 'postsign-upload', version)).toMatchObject({ status: 200 });
  expect(await download(`${batch(6)}/${name}.gz`)).toBe('as it was played');
});

it('publishes no file of another member, who may have been removed during the upload', async () => {
  const name = 'mods/map.jar';
  const text = 'of a removed member';
  // The second user is a member just long enough to get an upload address, and uses it after the
  // removal.
  await cloud.query('insert into multihost_server_users (server_id, user_id) values ($1, $2)', [
    world,
    userIdOf('oleg@example.org'),
  ]);
  const checksum = createHash('sha1').update(text).digest('hex');
  const files = [{ filename: `${name}.gz`, size: text.length, checksum }];
  const { uploads } = await ask(oleg, 'presign-upload', { timestamp: batch(7), files }, KEY);
  await cloud.query('delete from multihost_server_users where user_id = $1', [userIdOf('oleg@example.org')]);

  // The same batch and file name as in the removed member's request, so both uploads are for the
  // same file of the same version.
  const version = await store(batch(7), { [name]: 'of the host' });
  const [place] = uploads as readonly { uploadUrl: string; headers: Record<string, string> }[];
  await fetch(place?.uploadUrl ?? '', { method: 'PUT', headers: place?.headers, body: text });
  expect(await ask(mara, 'postsign-upload', version)).toMatchObject({ status: 200 });
  expect(await download(`${batch(7)}/${name}.gz`)).toBe('of the host');
});

// The rows hold functions because this table is built before `beforeAll` has set the tokens and
// the world. In the row for another world, a token takes the place of the world's id, as any id
// but the one asked for will do.
it.each([
  ['without a token', () => ask('', 'presign-upload', { timestamp: batch(3), files: [] }, KEY), 401],
  ['of a stranger', () => ask(oleg, 'presign-upload', { timestamp: batch(3), files: [] }, KEY), 403],
  ['of another application', () => ask(mara, 'presign-upload', { timestamp: batch(3), files: [] }), 403],
  [
    'for the files of another world',
    () => ask(mara, 'presign-download', { keys: [`${oleg}/x`], expiresInSeconds: 9 }),
    403,
  ],
  [
    'to complete what was not stored',
    () =>
      ask(mara, 'postsign-upload', {
        timestamp: batch(3),
        uploaded_files: [{ filename: 'x' }],
        deleted_files: [],
      }),
    409,
  ],
])('refuses a request %s', async (_, request, status) => {
  expect(await request()).toMatchObject({ status });
});
