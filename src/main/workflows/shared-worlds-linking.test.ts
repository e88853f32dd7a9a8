import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { putFiles } from '#node/folders/testing/files';
import type { PlainResult } from '#shared/types/result';
import type { StandIn } from '../../../sandbox/stand-in';
import { CommandedProgram } from '../testing/commands';
import { buildHost } from './testing/host';
import type { Commands } from './testing/member-host';
import { cloud, MARA, web, worldOf } from './testing/shared-hosts';

const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-linking-'));
let program = '';
beforeAll(async () => {
  program = await buildHost(folder, 'member-host');
});
const host = new CommandedProgram<Commands>();
// The process has to end first, as its user data lies inside the folder being removed.
afterAll(async () => {
  await host.kill();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Uses the same user data each time, so a restarted program finds its servers again. The code is
 * read only after the sign-in mail was requested.
 */
async function open(): Promise<void> {
  await host.start(program, `--user-data=${join(folder, 'user-data')}`);
  await host.run('ask', 'AUTH_SEND_MAGIC_LINK', { email: MARA });
  const proof = { email: MARA, token: cloud.accounts.codeFor(MARA) };
  expect(await host.run('ask', 'AUTH_VERIFY_OTP', proof)).toMatchObject({ success: true });
}

/**
 * Exactly the files expected in the cloud. The server.properties that addServer writes as well is
 * left out, so uploading it would fail the check in share.
 */
const FILES = {
  'world/level.dat': 'level',
  'world/region/r.0.0.mca': 'terrain',
  'mods/lantern.jar': 'a jar',
};

/** Everything that changes something while a world is shared, by the routes of the stand-ins. */
const STEPS: readonly (readonly [StandIn, route: string, path: RegExp])[] = [
  [cloud, 'POST /rest/v1/rpc/:name', /^POST .*\/rpc\/create_multihost/],
  [cloud, 'PATCH /rest/v1/:name', /^PATCH .*\/multihost_servers/],
  [web, 'POST /api/cloud/presign-upload', /presign-upload$/],
  [web, 'PUT /objects/*', /^PUT /],
  [web, 'POST /api/cloud/postsign-upload', /postsign-upload$/],
];

const count = (standIn: StandIn, path: RegExp) =>
  standIn.requests.filter((request) => path.test(`${request.method} ${request.path}`)).length;

/** Does what the window offers until the world is shared. */
async function share(id: string): Promise<void> {
  // A failed expectation throws, and waitFor calls this again 200 ms later, so each pass does just
  // the step that the record and the cloud still lack: link, back up, or nothing.
  const isDone = async () => {
    if (!host.isUp) await open();
    const { supabaseUserId, supabaseLocalServerId: cloudServerId = '' } =
      (await host.run('record', id)) ?? {};
    const press = (channel: string, request: object) =>
      host.run('ask', channel, request) as Promise<PlainResult>;
    if (!supabaseUserId) {
      expect(await press('LINK_SERVER_FULL', { localServerId: id })).toMatchObject({ success: true });
    } else if (!(await worldOf(cloudServerId))?.last) {
      expect(await press('BACKUP_WORLD_RUN', { serverId: id, cloudServerId })).toMatchObject({
        success: true,
      });
    }
    // Read again, because linking may only now have stored the id.
    const { supabaseLocalServerId: shared = '' } = (await host.run('record', id)) ?? {};
    expect(await worldOf(shared)).toEqual({ host: null, last: expect.any(Date) });
    const files = await cloud.query<{ file_name: string }>(
      'select distinct file_name from files where server_id = $1 and deleted_at is null',
      [shared],
    );
    expect(files.map(({ file_name }) => file_name).sort()).toEqual(Object.keys(FILES).sort());
  };
  await vi.waitFor(isDone, { timeout: 60_000, interval: 200 });
}

async function addServer(id: string): Promise<void> {
  const serverPath = join(folder, 'servers', id);
  putFiles(serverPath, { ...FILES, 'server.properties': 'motd=Hello' });
  await host.run('addServer', {
    id,
    name: id,
    serverPath,
    serverType: 'vanilla',
    version: '1.21.4',
    ram: 256,
  });
}

it.each(['is refused', 'gets no answer', 'is the last one before a crash'])(
  'a world is shared completely although any request %s',
  async (fault) => {
    await host.kill();
    await open();
    const name = fault.replaceAll(' ', '-');
    for (const standIn of [cloud, web]) standIn.requests.length = 0;
    await addServer(name);
    await share(name);
    // A step with three requests in the clean run gives three faults, with after 0, 1 and 2, so
    // each request is hit once.
    const faults = STEPS.flatMap(([standIn, route, path]) =>
      Array.from({ length: count(standIn, path) }, (_, after) => ({ standIn, route, path, after })),
    );
    // More faults than steps means that at least one step sends several requests.
    expect(faults.length).toBeGreaterThan(STEPS.length);
    for (const [index, { standIn, route, path, after }] of faults.entries()) {
      const id = `${name}-${index}`;
      await addServer(id);
      standIn.requests.length = 0;
      if (fault === 'is refused') standIn.behave({ route, after, times: 1, refuse: 403 });
      else if (fault === 'gets no answer') standIn.behave({ route, after, times: 1, unanswered: 'done' });
      else {
        // Holds the chosen request for a minute, so the kill comes while it is open. With after 2,
        // the wait ends at the third matching request.
        standIn.behave({ route, after, delayMs: 60_000 });
        const pressed = host.run('ask', 'LINK_SERVER_FULL', { localServerId: id }).catch(() => {});
        // Sometimes one request less is enough, and the crash comes after the last one.
        const isAsked = () => expect(count(standIn, path)).toBeGreaterThan(after);
        await vi.waitFor(isAsked, { timeout: 5000 }).catch(() => {});
        await host.kill();
        standIn.behave();
        await pressed;
      }
      await share(id);
      // Clears a fault that was never reached, which would otherwise hit the next server.
      standIn.behave();
    }
  },
  600_000,
);
