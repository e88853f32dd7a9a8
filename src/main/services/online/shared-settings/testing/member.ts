/*
 * Simulates the computer of one member for tests, on top of the host from openHost. The returned
 * object adds going online and offline, waking up, and direct access to server files. `goOnline`
 * starts syncing with a new abort signal, which `goOffline` and `leave` abort.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { StoredServer } from '#shared/types/server-record';
import type { HostedBackend } from '../../../../../../sandbox/backend';
import type { InstalledGame } from '../../../../../../sandbox/game';
import type { Account } from '../../account';
import { openHost } from '../../invitations/testing/host';

/** One member's computer with its own application. */
export async function openMember(cloud: HostedBackend, name: string) {
  const host = await openHost(cloud, name);
  // Imported only after openHost has finished. Static imports would load these modules before it
  // runs.
  const serverRows = await import('../../server-rows');
  const settings = await import('..');
  const tasks = await import('../../../servers/tasks');
  const properties = await import('../../../servers/properties');
  settings.registerLocalSetupHandlers();
  tasks.registerTaskHandlers();
  properties.followPropertiesFiles(host.runtime);
  // Replaced by each `goOnline`, because an aborted signal stays aborted. The first one lets
  // `goOffline` and `leave` work before that.
  let running = new AbortController();
  const presence: Partial<Account['presence']> = {};
  const pathOf = (server: string, file: string) => join(host.folder, server, file);

  return {
    ...host,
    settings,
    /** Syncs the shared settings until `goOffline`. */
    async goOnline(): Promise<void> {
      running = new AbortController();
      const { signal } = running;
      // Only these fields exist, hence the cast. Code that reads another field of the account gets
      // undefined.
      const account = {
        user: { id: host.id },
        data: Promise.resolve(),
        presence,
        signal,
      } as unknown as Account;
      await settings.followSharedSettings(account);
      await serverRows.publishServerChanges(account);
    },
    goOffline: () => running.abort(),
    /** Reads the rows of the servers again, as after sleep. */
    wakeUp: () => presence.onReturn?.(),
    async add(server: string, fields: Partial<StoredServer>, game?: InstalledGame): Promise<void> {
      await host.addServer(server, fields, game);
      await host.runtime.startWatchers(server);
    },
    // A missing file reads as an empty string, so a test cannot tell it from an empty file.
    read: (server: string, file: string): string =>
      existsSync(pathOf(server, file)) ? readFileSync(pathOf(server, file), 'utf8') : '',
    write(server: string, file: string, content: string | readonly object[]): void {
      mkdirSync(dirname(pathOf(server, file)), { recursive: true });
      writeFileSync(pathOf(server, file), typeof content === 'string' ? content : JSON.stringify(content));
    },
    async leave(): Promise<void> {
      // Stops the syncing before the host is closed.
      running.abort();
      await host.leave();
    },
  };
}

export type Member = Awaited<ReturnType<typeof openMember>>;
