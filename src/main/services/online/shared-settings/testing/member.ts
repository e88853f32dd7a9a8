import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { StoredServer } from '#shared/types/server-record';
import type { HostedBackend } from '../../../../../../sandbox/backend';
import type { InstalledGame } from '../../../../../../sandbox/game';
import { stageServers } from '../../../servers/running/testing/stage';
import type { Account } from '../../account';

const argv = [...process.argv];

/** One member's computer with its own application. */
export async function openMember(cloud: HostedBackend, name: string) {
  process.argv = [...argv];
  const stage = await stageServers();
  const { backendClient } = await import('../../backend');
  const mirror = await import('../../mirror');
  const serverRows = await import('../../server-rows');
  const settings = await import('..');
  const tasks = await import('../../../servers/tasks');
  const properties = await import('../../../servers/properties');
  mirror.registerMirrorHandlers();
  settings.registerLocalSetupHandlers();
  tasks.registerTaskHandlers();
  properties.followPropertiesFiles(stage.runtime);

  const client = await backendClient();
  if (!client) throw new Error('There is no backend');
  const { data } = await client.auth.signInWithPassword({
    email: `${name.toLowerCase()}@example.org`,
    password: 'secret',
  });
  const id = data.user?.id ?? '';
  await cloud.query('update users set username = $1 where id = $2', [name, id]);
  await mirror.initializeSupabaseCache(id);
  let running = new AbortController();
  const pathOf = (server: string, file: string) => join(stage.folder, server, file);

  return {
    ...stage,
    id,
    client,
    mirror,
    settings,
    /** Syncs the shared settings until `goOffline`. */
    async goOnline(): Promise<void> {
      running = new AbortController();
      const { signal } = running;
      const account = { user: { id }, data: Promise.resolve(), presence: {}, signal } as unknown as Account;
      await settings.followSharedSettings(account);
      await serverRows.publishServerChanges(account);
    },
    goOffline: () => running.abort(),
    async add(server: string, fields: Partial<StoredServer>, game?: InstalledGame): Promise<void> {
      await stage.addServer(server, fields, game);
      await stage.runtime.startWatchers(server);
    },
    read: (server: string, file: string): string =>
      existsSync(pathOf(server, file)) ? readFileSync(pathOf(server, file), 'utf8') : '',
    write(server: string, file: string, content: string | readonly object[]): void {
      mkdirSync(dirname(pathOf(server, file)), { recursive: true });
      writeFileSync(pathOf(server, file), typeof content === 'string' ? content : JSON.stringify(content));
    },
    async leave(): Promise<void> {
      running.abort();
      await client.removeAllChannels();
      await stage.leave();
    },
  };
}

export type Member = Awaited<ReturnType<typeof openMember>>;
