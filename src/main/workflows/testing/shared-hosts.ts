/*
 * Gives tests several member computers that share one simulated backend and web service. Opening a
 * host sets up a server environment, imports and registers the online and backup services, signs
 * the member in and adds the host to a list that is emptied after each test. Starting and stopping
 * go through the host, because a stop also waits until the world is uploaded and can be hosted
 * elsewhere. The remaining helpers build on that: they share a world between two members, play a
 * turn on it, or read back its row, backups and transfer messages.
 */
import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, vi } from 'vitest';
import { stubTemporaryFolder } from '#node/testing/machine';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { HostedBackend, userIdOf } from '../../../../sandbox/backend';
import { startStandIns } from '../../../../sandbox/services-file';
import { connectivity } from '../../../../sandbox/stand-ins/connectivity';
import { minecraft } from '../../../../sandbox/stand-ins/minecraft';
import { webApi } from '../../../../sandbox/stand-ins/web-api';
import { setUpServers } from '../../services/servers/running/testing/setup';

/* Computers of several members with one backend, for tests of worlds that a group hosts in turns. */

vi.setConfig({ testTimeout: 180_000, hookTimeout: 60_000 });

export const cloud = new HostedBackend();
export const web = webApi(undefined, cloud);
const home = mkdtempSync(join(tmpdir(), 'vezorivarive-turns-'));
const argv = [...process.argv];

beforeAll(() => startStandIns(cloud, connectivity(), web, minecraft()));
const hosts: { leave(): Promise<void> }[] = [];
// The services behave normally again before the hosts leave, since ending the presence may need
// them. Taking the hosts out of the list keeps a later test from closing them twice.
afterEach(async () => {
  cloud.behave();
  web.behave();
  for (const host of hosts.splice(0)) await host.leave();
});
afterAll(() => rmSync(home, { recursive: true, force: true }));

/** The computer of a member with all workflows of accounts and servers. */
export async function openHost(email: string) {
  // Each host starts from the arguments seen at load, so that additions made for an earlier host
  // do not pile up.
  process.argv = [...argv];
  // The setup comes before the imports, which stand here and not at the top so that the services
  // load into the environment of this host.
  const setup = await setUpServers();
  const account = await import('../../services/online/account');
  const { registerMirrorHandlers } = await import('../../services/online/mirror');
  const { deleteRowsOfRemovedServers } = await import('../../services/online/server-rows');
  const { registerLocalSetupHandlers } = await import('../../services/online/shared-settings');
  const { registerSharedWorldHandlers, waitForUploads } = await import('../../services/online/shared-worlds');
  const { registerBackupHandlers } = await import('../../services/servers/backups');
  const { restoreBackup } = await import('../restore-backup');
  const { accountWorkflows } = await import('..');
  registerMirrorHandlers();
  deleteRowsOfRemovedServers();
  registerLocalSetupHandlers();
  registerSharedWorldHandlers();
  registerBackupHandlers({ restoreWorkflow: restoreBackup });
  account.registerAccountHandlers({
    workflows: accountWorkflows,
    desktop: { openLink: async () => {} },
    originalLink: (told) => told,
  });
  const ask = <Answer>(channel: string, ...args: readonly unknown[]) =>
    setup.page.ask(channel, ...args) as Promise<Answer>;
  const signIn = async (email: string) => {
    await ask('AUTH_SEND_MAGIC_LINK', { email });
    // The login code is read straight from the accounts of the backend, in place of a mail.
    return ask('AUTH_VERIFY_OTP', { email, token: cloud.accounts.codeFor(email) });
  };
  await signIn(email);
  const { startExistingServer, stopExistingServer } = setup.runtime;
  /** Resolves when the latest changes are uploaded and other members can host. */
  const settled = () => waitForUploads('Closing App', undefined, (world) => world.finishHosting());
  const host = {
    ...setup,
    ask,
    signIn,
    settled,
    /** The work on shared worlds before the application ends. */
    endWorlds: () => waitForUploads('Closing App'),
    async start(...[serverId, options]: Parameters<typeof startExistingServer>) {
      const { serverPath = '', multihostSetupPending } = (await setup.list.getServerRecord(serverId)) ?? {};
      // Other tests run at the same time, so each copy needs its own port.
      if (multihostSetupPending) appendFileSync(join(serverPath, 'server.properties'), '\nserver-port=0\n');
      return startExistingServer(serverId, options);
    },
    async stop(serverId: string) {
      // The server has to be fully stopped first. Otherwise the wait for uploads could end before
      // the last changes of the world exist.
      await stopExistingServer(serverId, { waitForFullState: true });
      await settled();
    },
    async leave() {
      // Presence ends first, while the environment that it runs in still exists.
      await account.endPresence();
      await setup.leave();
    },
  };
  hosts.push(host);
  return host;
}

export const worldOf = async (id: string) => {
  // The result is undefined if no world has this id. A null host means that nobody is hosting.
  const rows = await cloud.query<{ readonly host: string | null; readonly last: Date | null }>(
    'select host_user_id as host, last_uploaded as last from multihost_servers where id = $1',
    [id],
  );
  return rows[0];
};

export const MARA = 'mara@example.org';
export const ILJA = 'ilja@example.org';
export type Host = Awaited<ReturnType<typeof openHost>>;

/** The application refuses servers among temporary files, where tests keep theirs. */
async function amongTemporaryFiles<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const usual = tmpdir();
  // With another temporary folder reported, the folder of the tests no longer counts as lying in
  // one. The usual one returns even if the work fails, because later code relies on it.
  stubTemporaryFolder(join(home, 'other-temp'));
  try {
    return await work();
  } finally {
    stubTemporaryFolder(usual);
  }
}

/** Adds a shared world to a member's computer. */
export const addLocally = ({ ask, folder }: Host, supabaseId: string, name = 'cove') =>
  amongTemporaryFiles(() =>
    ask<{ serverId: string }>('LOCAL_SETUP_SERVER', {
      serverName: 'Cove',
      serverType: 'vanilla',
      minecraftVersion: '1.21.4',
      saveLocation: join(folder, name),
      ramAllocation: 512,
      javaPath: 'java',
      supabaseId,
    }),
  );

/** Moves the folder of a server into another one and returns its new path. */
export async function moveServer({ ask, folder, list }: Host, serverId: string, into: string) {
  await amongTemporaryFiles(() =>
    ask(IPC_CHANNELS.UPDATE_SERVER_PATH, { serverId, newPath: join(folder, into) }),
  );
  return (await list.getServerRecord(serverId))?.serverPath ?? '';
}

/** Mara shares a server with Ilja. Both have it under different local ids. */
export async function shareCove() {
  const mara = await openHost(MARA);
  await mara.addServer('cove', { version: '1.21.4', javaPath: 'java' });
  expect(await mara.start('cove')).toMatchObject({ success: true });
  await mara.stop('cove');
  const linked = await mara.ask<{ data: { id: string } }>('LINK_SERVER_FULL', { localServerId: 'cove' });
  expect(linked).toMatchObject({ success: true });
  const { id } = linked.data;
  // The answer to the link request does not prove that the upload is done, so the row is polled
  // until it has no host and an upload time.
  const isShared = async () =>
    expect(await worldOf(id)).toMatchObject({ host: null, last: expect.any(Date) });
  await vi.waitFor(isShared, { timeout: 30_000 });

  const ilja = await openHost(ILJA);
  // Membership is written straight into the database, without an invitation, before Ilja adds the
  // world.
  await cloud.query(`insert into multihost_server_users values ($1, $2, 'member')`, [id, userIdOf(ILJA)]);
  const setUp = await addLocally(ilja, id);
  expect(setUp).toEqual({ success: true, serverId: expect.any(String) });
  return { id, mara, ilja, serverId: setUp.serverId };
}

/**
 * Works for copies in the folder "cove", the default of addLocally, and not after moveServer has
 * put the server elsewhere.
 */
const diary = ({ folder }: Host) => join(folder, 'cove/world/diary.txt');
export const write = (host: Host, text: string) => writeFileSync(diary(host), text);
export const read = (host: Host) => readFileSync(diary(host), 'utf8');

export const works = { success: true };

export async function play(host: Host, serverId: string, text: string) {
  expect(await host.start(serverId)).toMatchObject(works);
  // Written while the server runs, so the text is part of what the following stop uploads.
  write(host, text);
  await host.stop(serverId);
}

/** The times of the world's cloud backups, oldest first. */
export async function backupTimesOf(id: string) {
  // The time is read as JSON text because a JavaScript date would cut PostgreSQL's microseconds to
  // milliseconds, and two backups could then look the same.
  const backups = await cloud.query<{ readonly time: string }>(
    `select to_json("timestamp")#>>'{}' as time from backups where server_id = $1 order by "timestamp"`,
    [id],
  );
  return backups.map(({ time }) => time);
}

/** What the window was told about transfers. */
export const transfersOf = ({ page }: Host) =>
  page.received<CloudTransferProgressEvent>(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS);
export const notesOf = (host: Host) => transfersOf(host).flatMap(({ notes = [] }) => notes);
