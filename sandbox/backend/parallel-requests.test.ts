/*
 * Runs pairs of SQL requests against a real PostgreSQL so that one transaction is still open when
 * the other request arrives. Each entry of CASES gives a starting state, two requests and a query
 * for the result; overlap plays them on two connections, and the case loop then swaps their order.
 * The admin connection stays outside both transactions: it prepares rows, watches for lock waits
 * and reads the result. All tests share the connections and one world, so each of them calls
 * prepare first. The last two tests arrange their steps by hand, because they need two requests
 * waiting at once.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { userIdOf } from './accounts';
import { Postgres } from './postgres';

/*
 * Pairs of requests of which the second one arrives before the first one has ended. The order decides which of them
 * succeeds, but never leaves a state that neither order allows.
 */

type Connection = Awaited<ReturnType<Postgres['connect']>>;

const mailOf = (name: string) => `${name}@example.org`;
/**
 * The ids come from the mail addresses, so the SQL texts below can contain them before any user
 * has been inserted.
 */
const [MARA = '', ILJA = '', OLEG = ''] = ['mara', 'ilja', 'oleg'].map((name) => userIdOf(mailOf(name)));
const WORLD = 'aaaaaaaa-0000-4000-8000-000000000001';

let postgres: Postgres;
let admin: Connection;
let first: Connection;
let second: Connection;

beforeAll(async () => {
  postgres = await Postgres.start();
  // A PostgreSQL session holds one transaction at a time, so two overlapping requests need two
  // sessions, and the observer needs a third.
  [admin, first, second] = [await postgres.connect(), await postgres.connect(), await postgres.connect()];
  for (const name of ['mara', 'ilja', 'oleg']) {
    // Inserted once for all tests, since prepare refers to these users but does not insert them
    // again.
    await admin.query('insert into auth.users (id, email) values ($1, $2)', [
      userIdOf(mailOf(name)),
      mailOf(name),
    ]);
  }
});
// The variable is still unset if the start failed, hence the optional call.
afterAll(() => postgres?.stop());

/** Mara shares a world with Ilja. */
const prepare = () =>
  admin.query(`
    truncate notifications, friends, servers cascade;
    insert into servers (id, server_name, owner) values ('${WORLD}', 'Harbour', '${MARA}');
    insert into multihost_servers (id) values ('${WORLD}');
    insert into multihost_server_users (server_id, user_id, role)
      values ('${WORLD}', '${MARA}', 'owner'), ('${WORLD}', '${ILJA}', 'member');
    insert into friends (requester_user, receiver_user) values ('${MARA}', '${ILJA}');`);

/**
 * A request is sent either by a user, whose id is in `by`, or by the literal 'web API', which
 * begin maps to another role.
 */
interface Request {
  readonly by: string;
  readonly sql: string;
}

const asks = (by: string, sql: string): Request => ({ by, sql });

/**
 * Opens the transaction and takes on the identity of the requester. The last argument of
 * set_config limits both settings to this transaction, so the connection returns to its own role
 * after end and can serve another requester. A user id gives the role authenticated with the
 * claims {"sub": id}; 'web API' gives service_role with {}.
 */
async function begin(connection: Connection, { by }: Request): Promise<void> {
  const role = by === 'web API' ? 'service_role' : 'authenticated';
  await connection.query('begin');
  await connection.query(`select set_config('role', $1, true), set_config('request.jwt.claims', $2, true)`, [
    role,
    JSON.stringify(role === 'authenticated' ? { sub: by } : {}),
  ]);
}

/** Returns the reason if the database refuses the request. */
const send = (connection: Connection, { sql }: Request): Promise<string | undefined> =>
  connection.query(sql).then(
    () => undefined,
    (error: Error) => error.message,
  );

/**
 * Ending the transaction also releases its locks, which is what lets a waiting request go on.
 * After an error PostgreSQL accepts no further statements in the transaction, so a refused one is
 * rolled back.
 */
const end = (connection: Connection, refusal: string | undefined) =>
  connection.query(refusal === undefined ? 'commit' : 'rollback');

/** Resolves once this request too is waiting for an earlier one, or has ended. */
async function isSettled(request: Promise<unknown>, waitingRequests = 1): Promise<void> {
  let hasEnded = false;
  // Observed but not awaited: a request blocked by an open transaction would never end here.
  // Promises from send also resolve on a refusal, so this covers both outcomes.
  void request.then(() => {
    hasEnded = true;
  });
  // Counts the sessions that are stuck on a lock, leaving out the one that asks. The select list
  // is empty because only the number of rows matters.
  const waiting = `select from pg_stat_activity
    where pid <> pg_backend_pid() and state = 'active' and wait_event_type = 'Lock'`;
  while (!hasEnded && ((await admin.query(waiting)).rowCount ?? 0) < waitingRequests) {
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}

/**
 * Both transactions are open before either request is sent. The earlier request is answered but
 * not committed while the later one runs, so the later one meets its locks and cannot see its
 * changes. Returns both refusals, the earlier one first, with undefined for success.
 */
async function overlap(earlier: Request, later: Request) {
  await begin(first, earlier);
  await begin(second, later);
  const refusal = await send(first, earlier);
  // Not awaited, because the answer may depend on the commit of the first transaction two lines
  // below.
  const answer = send(second, later);
  // Without this pause the first transaction could commit before the later request reaches the
  // database, and the two would not overlap.
  await isSettled(answer);
  await end(first, refusal);
  await end(second, await answer);
  return [refusal, await answer];
}

const removal = asks(
  MARA,
  `delete from multihost_server_users where server_id = '${WORLD}' and user_id = '${ILJA}'`,
);
const unfriending = asks(MARA, `delete from friends where requester_user = '${MARA}'`);
const endOfSharing = asks('web API', `select end_sharing('${WORLD}', '${MARA}')`);
/**
 * Changes the row only while nobody else is host. Otherwise it matches no row, which is not an
 * error, so the request counts as accepted without effect.
 */
const takeRole = (user: string) =>
  asks(
    user,
    `update multihost_servers set host_user_id = '${user}', action = 'hosting'
      where id = '${WORLD}' and (host_user_id is null or host_user_id = '${user}')`,
  );
/**
 * The time also serves as the hash, which shows whose upload was kept: upload('10:00') passes
 * '2027-01-01 10:00' and '10:00', and the case expects '11:00' in both orders.
 */
const upload = (time: string, user = ILJA) =>
  asks(
    'web API',
    `select record_upload('${WORLD}', '2027-01-01 ${time}', '${time}',
      '[{"file_name": "level.dat", "size": 1}]', '{}', '${user}')`,
  );
const request = (from: string, to: string) =>
  asks('web API', `select create_notification('${from}', 'friends', '${to}')`);

const hosted = `update multihost_servers set host_user_id = '${ILJA}', action = 'hosting'`;
const withAddress = (user: string) =>
  `${hosted}; insert into servers_p2p_info (id, published_by) values ('${WORLD}', '${user}')`;
const newAddress = asks(ILJA, `update servers_p2p_info set ipv4 = '203.0.113.7'`);
const asGuest = `update multihost_server_users set role = 'guest' where user_id = '${ILJA}'`;
const invited = `insert into notifications (type, sender_id, receiver_id, server_id)
  values ('server_invites', '${MARA}', '${ILJA}', '${WORLD}')`;
const requested = `insert into notifications (type, sender_id, receiver_id) values ('friends', '${MARA}', '${OLEG}')`;

/**
 * One boolean over three tables. If Ilja becomes host first and is removed second, deleting the
 * membership alone is not enough: the host role and the published address must be gone as well.
 */
const isIljaOut = `select not exists (select from multihost_server_users where user_id = '${ILJA}')
  and not exists (select from multihost_servers where host_user_id = '${ILJA}')
  and not exists (select from servers_p2p_info where published_by = '${ILJA}')`;

/** The state before, both requests, and what is true afterwards in either order. */
const CASES: Readonly<Record<string, readonly [before: string, Request, Request, after: string]>> = {
  'a removed member takes the host role': ['', removal, takeRole(ILJA), isIljaOut],
  'a removed host changes the state of the world': [hosted, removal, takeRole(ILJA), isIljaOut],
  'a removed host publishes an address': [
    hosted,
    removal,
    asks(ILJA, `insert into servers_p2p_info (id, ipv4) values ('${WORLD}', '203.0.113.7')`),
    isIljaOut,
  ],
  'a removed host shows the server as running on their computer': [
    hosted,
    removal,
    asks(ILJA, `update servers set status = 'online', server_url = 'ilja.example'`),
    `select status = 'offline' and server_url is null from servers`,
  ],
  "a removed host replaces the owner's address": [withAddress(MARA), removal, newAddress, isIljaOut],
  'a removed guest accepts again': [
    asGuest,
    removal,
    asks(ILJA, `insert into multihost_server_users (server_id, user_id) values ('${WORLD}', '${ILJA}')`),
    isIljaOut,
  ],
  'a removed guest accepts another invitation': [
    `${asGuest}; ${invited}`,
    removal,
    asks(ILJA, `insert into multihost_server_users (server_id, user_id) values ('${WORLD}', '${ILJA}')`),
    isIljaOut,
  ],
  'a former friend accepts again': [
    '',
    unfriending,
    asks(ILJA, `insert into friends (requester_user, receiver_user) values ('${MARA}', '${ILJA}')`),
    'select not exists (select from friends)',
  ],
  'two users ask each other': [
    '',
    request(MARA, OLEG),
    request(OLEG, MARA),
    'select count(*) = 1 from notifications',
  ],
  'a friend request is accepted and sent again': [
    requested,
    asks(OLEG, `insert into friends (requester_user, receiver_user) values ('${MARA}', '${OLEG}')`),
    request(MARA, OLEG),
    'select count(*) = 2 and not exists (select from notifications) from friends',
  ],
  'two members take the host role': [
    '',
    takeRole(MARA),
    takeRole(ILJA),
    `select host_user_id is not null and action = 'hosting' from multihost_servers`,
  ],
  'a member is added to a world that is no longer shared': [
    asGuest,
    endOfSharing,
    asks(MARA, `insert into multihost_server_users (server_id, user_id) values ('${WORLD}', '${ILJA}')`),
    `select not exists (select from multihost_server_users where role <> 'guest')`,
  ],
  'a member takes the role of a world that is no longer shared': [
    '',
    endOfSharing,
    takeRole(ILJA),
    'select not exists (select from multihost_servers) and not exists (select from multihost_server_users)',
  ],
  "the owner's computers share a server and delete it": [
    'delete from multihost_servers',
    asks(MARA, `select create_multihost_server_transaction_dev('${WORLD}')`),
    asks(MARA, `delete from servers where id = '${WORLD}'`),
    `select (select count(*) from servers) = (select count(*) from multihost_servers)`,
  ],
  'two versions are uploaded': [
    '',
    upload('10:00'),
    upload('11:00', MARA),
    `select folder_hash = '11:00' from multihost_servers`,
  ],
  'a backup is deleted and restored': [
    `insert into backups (server_id, "timestamp") values ('${WORLD}', '2027-01-01 09:00')`,
    asks('web API', 'delete from backups'),
    asks('web API', `select restore_backup('${WORLD}', '2027-01-01 09:00', '2027-01-01 12:00')`),
    'select not exists (select from backups)',
  ],
};

it.each(Object.entries(CASES))('%s at the same moment', async (_name, [before, one, other, after]) => {
  for (const [earlier, later] of [
    [one, other],
    [other, one],
  ] as const) {
    // The previous order has committed its changes, so the rows are built anew for each order.
    await prepare();
    if (before) await admin.query(before);
    // Only the earlier refusal is checked. The later request may succeed or fail for whatever
    // reason; its refusal merely appears in the message of the last assertion.
    const refusals = await overlap(earlier, later);
    // The earlier request fails only if the user repeats what is done already.
    expect(refusals[0] ?? 'pending already').toMatch(/duplicate key|pending already/);
    // Rows as arrays make the column name irrelevant. The result must be exactly one row holding
    // true, so an empty table or a null also fails the case.
    const { rows } = await admin.query({ text: after, rowMode: 'array' });
    expect(rows, `${earlier.sql}: ${refusals.join('; ')}`).toEqual([[true]]);
  }
});

it('lets no host hold up their removal with new addresses', async () => {
  await prepare();
  await admin.query(withAddress(ILJA));
  const other = await postgres.connect();
  // Holds the row of the world, so that the removal and the change of address both queue up before
  // either can finish.
  await other.query(`begin; select from multihost_servers for update`);
  await begin(first, removal);
  const removed = send(first, removal);
  await isSettled(removed); // waits for the world
  await begin(second, newAddress);
  const changed = send(second, newAddress);
  // The removal is already waiting, so a count of one would be met at once. Two means that the new
  // address waits as well.
  await isSettled(changed, 2);
  await other.query('commit');
  // Either request may be answered first, and the other may need its commit to go on. Each
  // transaction is therefore ended as soon as its own answer arrives; awaiting them in a fixed
  // order could block forever.
  const ends = [
    changed.then((refusal) => end(second, refusal)),
    removed.then((refusal) => end(first, refusal)),
  ];
  await Promise.all(ends);
  // Neither request may be refused, which also rules out that PostgreSQL broke a deadlock by
  // cancelling one.
  expect(await Promise.all([removed, changed])).toEqual([undefined, undefined]);
  expect((await admin.query({ text: isIljaOut, rowMode: 'array' })).rows).toEqual([[true]]);
});

it('lets no member hold up their removal with backups', async () => {
  await prepare();
  await admin.query('update multihost_servers set last_uploaded = now()');
  const backup = asks(ILJA, `select create_backup_transaction('${WORLD}')`);
  const other = await postgres.connect();
  await begin(other, backup);
  // This backup is complete but not committed, so its transaction keeps its locks while the
  // removal and a second backup arrive.
  await send(other, backup);
  await begin(first, removal);
  const removed = send(first, removal);
  await isSettled(removed);
  await begin(second, backup);
  const backedUp = send(second, backup);
  // Set up before the blocking transaction ends, so that it records which of the two waiting
  // requests is answered first.
  const earliest = Promise.race([removed.then(() => 'removal'), backedUp.then(() => 'backup')]);
  await isSettled(backedUp, 2);
  await end(other, undefined);
  expect(await earliest).toBe('removal');
  // Committed before the backup is awaited, since the backup may in turn be waiting for the
  // removal.
  await end(first, await removed);
  await end(second, await backedUp);
});
