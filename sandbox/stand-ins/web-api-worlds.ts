/*
 * Serves the web API's routes for shared worlds and keeps the uploaded files in a folder. An
 * upload passes three routes: presign-upload signs PUT addresses under waiting keys, the PUT route
 * checks signature and digest and stores the bytes there, and postsign-upload moves them to their
 * final keys before the database records the version. For a download, presign-download signs GET
 * addresses of existing objects and the GET route serves them. The object routes do not ask who is
 * calling, because the signature carries the permission that the membership check gave earlier.
 */
import { createHash, createHmac } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { readFile, rename, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { KeyedQueue } from '#node/serial-queue';
import type { HostedBackend } from '../backend';
import type { Reply } from '../reply';
import type { Routes, SeenRequest } from '../stand-in';

/** The key by which the web API recognises the application. */
export const PRESIGN_KEY = 'SANDBOX_PRESIGN_KEY_ONLY';
const SIGNING_KEY = 'sandbox';

const refuse = (status: number, error: string): Reply => ({ status, json: { error } });
/**
 * Uploads wait here until their batch is recorded, so that a late request cannot change a published version. Each member
 * has an own place, because a member who is removed meanwhile still has the addresses.
 */
const waitingKey = (userId: string, key: string) => `waiting/${userId}/${key}`;
/**
 * Checks the form and not the calendar. `2024-05-01T10:00:00.000+00:00` passes, but the same time
 * ending in `Z`, as `toISOString` writes it, is refused. The text becomes part of object keys, so
 * one moment must have one spelling.
 */
const isBatchTime = (text: string) => /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}\+00:00$/.test(text);

/** Stores objects by key in a folder. Without a folder, the objects are deleted when this process ends. */
export class ObjectStorage {
  readonly #folder: string;

  constructor(keptFolder?: string) {
    if (keptFolder) mkdirSync(keptFolder, { recursive: true });
    this.#folder = keptFolder ?? mkdtempSync(join(tmpdir(), 'vezorivarive-objects-'));
    // Handlers of `exit` cannot wait for promises, so the folder is removed synchronously.
    if (!keptFolder) process.once('exit', () => rmSync(this.#folder, { recursive: true, force: true }));
  }

  /**
   * Keys contain slashes and file names from requests. Their hash gives a flat name of 40 hex
   * digits, so no subfolders are needed, but the keys cannot be read back from the folder.
   */
  readonly #fileOf = (key: string) => join(this.#folder, createHash('sha1').update(key).digest('hex'));

  put = (key: string, content: Buffer) => writeFile(this.#fileOf(key), content);
  /** Does nothing without an object under the first key, because a repeated request has moved it already. */
  move = (from: string, to: string) =>
    rename(this.#fileOf(from), this.#fileOf(to)).catch((error) => {
      if (codeOf(error) !== 'ENOENT') throw error;
    });
  get = (key: string) => readFile(this.#fileOf(key)).catch(() => undefined);
  /**
   * An empty object has size 0 and a missing one `undefined`, so callers must compare with
   * `undefined` instead of testing for a falsy value.
   */
  sizeOf = (key: string) =>
    stat(this.#fileOf(key)).then(
      ({ size }) => size,
      () => undefined,
    );
}

/**
 * The request bodies by route name. `forMember` casts the parsed JSON to these types without
 * checking it, and adds the `server_id` that its membership query needs.
 */
interface Bodies {
  readonly 'presign-upload': {
    readonly timestamp: string;
    readonly files: readonly {
      readonly filename: string;
      readonly size: number;
      readonly checksum: string;
    }[];
  };
  readonly 'postsign-upload': {
    readonly timestamp: string;
    readonly folder_hash: string | null;
    readonly uploaded_files: readonly { readonly filename: string }[];
    readonly deleted_files: readonly { readonly relative_path: string }[];
  };
  readonly 'presign-download': { readonly keys: readonly string[]; readonly expiresInSeconds: number };
  readonly 'delete-backup': { readonly backup_time: string; readonly backup_id?: string };
  readonly 'rollback-server': {
    readonly rollback_time: string;
    readonly backup_time: string;
    readonly full_restore?: boolean;
  };
}

/**
 * The web API's routes for shared worlds. Members get signed addresses for uploads and downloads, and then record
 * each version. `forget`: called for requests that are too large to keep in the request log.
 */
export function worldRoutes(
  cloud: HostedBackend,
  storageUrl: () => string,
  forget: (request: SeenRequest) => void,
  storage: ObjectStorage,
): Routes {
  // Binds method, key, expiry and checksum together, so changing any of them makes the signature
  // differ. The checksum is not part of the address: the uploader has to send it as a header. Each
  // part of the key is encoded separately to keep the slashes, so `a b/c` becomes `a%20b/c`.
  const sign = (method: 'PUT' | 'GET', key: string, seconds: number, checksum = '') => {
    const expires = Math.floor(Date.now() / 1000) + seconds;
    const signature = createHmac('sha256', SIGNING_KEY).update(`${method} ${key} ${expires} ${checksum}`);
    const path = key.split('/').map(encodeURIComponent).join('/');
    return `${storageUrl()}/objects/${path}?expires=${expires}&signature=${signature.digest('hex')}`;
  };
  /** The object key of a signed address, or a refusal. */
  const keyOf = (method: 'PUT' | 'GET', { path, query }: SeenRequest, checksum?: string): string | Reply => {
    const key = decodeURIComponent(path.slice('/objects/'.length));
    // Turns the absolute expiry back into the remaining seconds that `sign` expects. With
    // `expires` 4600 at second 1600, 3000 are left, and `sign` arrives at 4600 again. A missing
    // `expires` counts as 0 and one that is not a number gives NaN, so both fail `left > 0`.
    const left = Number(query.get('expires')) - Math.floor(Date.now() / 1000);
    const expected = new URL(sign(method, key, left, checksum)).searchParams.get('signature');
    return left > 0 && query.get('signature') === expected ? key : { status: 403, body: 'AccessDenied' };
  };

  // Created once for all requests, because the queue can order recordings of a world only if they
  // share it.
  const recordings = new KeyedQueue();

  /** Accepts only requests of members of the world that the body names. */
  const forMember = <Name extends keyof Bodies>(
    name: Name,
    answer: (serverId: string, body: Bodies[Name], request: SeenRequest, userId: string) => Promise<Reply>,
  ): Routes => ({
    [`POST /api/cloud/${name}`]: async (request) => {
      const caller = cloud.accounts.callerOf(request);
      if (typeof caller === 'string' || !caller.sub) return refuse(401, 'Not signed in');
      try {
        const body = JSON.parse(request.body.toString()) as Bodies[Name] & { readonly server_id: string };
        // `select from` without columns still returns an empty row for each match, which is enough
        // to prove membership. Guests count as strangers here.
        const [member] = await cloud.queryAsService(
          `select from multihost_server_users join multihost_servers on id = server_id
            where server_id = $1 and user_id = $2 and role <> 'guest'`,
          [body.server_id, caller.sub],
        );
        if (!member) return refuse(403, 'You are not a member of this server');
        // The `await` keeps a rejected answer inside this `try`. Without it, database errors would
        // pass the `catch` below.
        return await answer(body.server_id, body, request, caller.sub);
      } catch (error) {
        // PostgreSQL gives P0001 to exceptions that a function raises without a code of its own,
        // so those messages reach the user. Other failures, including malformed JSON, get the
        // general text.
        const { code, message } = error as { readonly code?: string; readonly message: string };
        return refuse(400, code === 'P0001' ? message : 'Invalid request');
      }
    },
  });

  return {
    ...forMember('presign-upload', async (serverId, { files, timestamp }, { headers }, userId) => {
      if (headers['x-quorl-presign-key'] !== PRESIGN_KEY) return refuse(403, 'Unknown application');
      if (!isBatchTime(timestamp)) return refuse(400, 'Invalid timestamp');
      // For the later move to find the file, `filename` must already end in `.gz` here, while
      // postsign-upload appends it: `level.dat.gz` here is `level.dat` there. The checksum is both
      // signed and returned as the header to send.
      const uploads = files.map(({ filename, checksum }) => ({
        uploadUrl: sign('PUT', waitingKey(userId, `${serverId}/${timestamp}/${filename}`), 3600, checksum),
        headers: { 'x-checksum-sha1': checksum },
      }));
      return { json: { uploads } };
    }),
    // One upload of a world after another: a slow one must not replace files of a version that is recorded meanwhile.
    ...forMember('postsign-upload', (serverId, body, _request, userId) =>
      recordings.run(serverId, async () => {
        const { timestamp, folder_hash, uploaded_files, deleted_files } = body;
        if (!isBatchTime(timestamp)) return refuse(400, 'Invalid timestamp');
        // Once files of this version are recorded, nothing is moved again, so content that arrives
        // later stays at its waiting key. A repeated request still goes through the size check and
        // `record_upload`.
        const [recorded] = await cloud.queryAsService(
          'select from files where server_id = $1 and last_uploaded = $2 limit 1',
          [serverId, timestamp],
        );
        if (!recorded) {
          const keys = uploaded_files.map(({ filename }) => `${serverId}/${timestamp}/${filename}.gz`);
          await Promise.all(keys.map((key) => storage.move(waitingKey(userId, key), key)));
        }
        const uploaded = await Promise.all(
          uploaded_files.map(async ({ filename }) => ({
            file_name: filename,
            size: await storage.sizeOf(`${serverId}/${timestamp}/${filename}.gz`),
          })),
        );
        // Nothing is recorded while a file is missing, but files that were moved stay at their
        // final keys. The client can upload the missing one and repeat the request, since `move`
        // tolerates those that are gone from their waiting keys.
        const missing = uploaded.find(({ size }) => size === undefined);
        if (missing) return refuse(409, `${missing.file_name} has not been uploaded`);
        await cloud.queryAsService('select record_upload($1, $2, $3, $4, $5, $6)', [
          serverId,
          timestamp,
          folder_hash,
          JSON.stringify(uploaded),
          deleted_files.map(({ relative_path }) => relative_path),
          userId,
        ]);
        return { json: { success: true } };
      }),
    ),
    ...forMember('presign-download', async (serverId, { keys, expiresInSeconds }) => {
      // The slash matters: without it, a member of world `12` could also request keys of world
      // `123`. One foreign key refuses the whole request.
      if (!keys.every((key) => key.startsWith(`${serverId}/`))) return refuse(403, 'Not of this server');
      const found = await Promise.all(keys.map((key) => storage.sizeOf(key)));
      // Keys without an object are left out, so the answer can be shorter than the request. That
      // is why each address comes with its key.
      const urls = keys.flatMap((key, index) =>
        found[index] === undefined ? [] : [{ key, url: sign('GET', key, expiresInSeconds) }],
      );
      return { json: { urls } };
    }),
    ...forMember('delete-backup', async (serverId, { backup_time, backup_id = null }) => {
      // Older applications do not name the exact backup when one version has several.
      await cloud.queryAsService(
        'delete from backups where server_id = $1 and "timestamp" = $2 and ($3::uuid is null or id = $3)',
        [serverId, backup_time, backup_id],
      );
      return { json: { success: true } };
    }),
    ...forMember(
      'rollback-server',
      async (serverId, { rollback_time, backup_time, full_restore = false }) => {
        // `restore_backup` takes the backup's time before the rollback's time, the reverse of the
        // order in the signature above. Both are strings, so the compiler would not notice a swap.
        await cloud.queryAsService('select restore_backup($1, $2, $3, $4)', [
          serverId,
          backup_time,
          rollback_time,
          full_restore,
        ]);
        return { json: { success: true } };
      },
    ),
    'PUT /objects/*': async (request) => {
      // Comes before the checks so that the bodies of refused uploads leave the log as well. The
      // log entry is replaced by a copy, so this handler still has its body.
      forget(request);
      const checksum = String(request.headers['x-checksum-sha1'] ?? '');
      const key = keyOf('PUT', request, checksum);
      if (typeof key !== 'string') return key;
      // The signature has proved that the header is the checksum that was presigned; this proves
      // that the content matches it. The comparison expects lower-case hex digits.
      const isWhole = createHash('sha1').update(request.body).digest('hex') === checksum;
      if (!isWhole) return { status: 400, body: 'BadDigest' };
      await storage.put(key, request.body);
      return {};
    },
    'GET /objects/*': async (request) => {
      const key = keyOf('GET', request);
      if (typeof key !== 'string') return key;
      const body = await storage.get(key);
      return body ? { body } : { status: 404, body: 'NoSuchKey' };
    },
  };
}
