import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import type { StoredServer } from '#shared/types/server-record';
import { type InstalledGame, installGame } from '../../../../../../sandbox/game';
import type { ShellWindow } from '../../../../shell';

type Event = Extract<ToPage, { kind: 'event' }>;

/** A window that remembers what the host tells it. */
export class WatchingWindow {
  readonly events: Event[] = [];
  readonly window: ShellWindow;
  #waiting: (() => void)[] = [];

  constructor() {
    const post = (said: ToPage) => {
      if (said.kind === 'event') this.events.push(said);
      for (const look of this.#waiting.splice(0)) look();
    };
    this.window = {
      id: 1,
      destroyed: false,
      post,
      show: async () => {},
    } as Partial<ShellWindow> as ShellWindow;
  }

  /** Every status that the window was told of a server, repeats left out. */
  statuses(serverId: string): string[] {
    const told = this.events.flatMap(({ channel, args: [status] }) =>
      channel === 'server-status-store-update' && (status as { serverId: string }).serverId === serverId
        ? [(status as { status: string }).status]
        : [],
    );
    return told.filter((status, index) => status !== told[index - 1]);
  }

  /** Answers as soon as `found` finds something, which it looks for after each message. */
  async until<Value>(found: () => Value | undefined | false): Promise<Value> {
    for (;;) {
      const value = found();
      if (value) return value;
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
  }
}

/** The host's servers with a folder of their own, real control services and the stand-in game. */
export async function stageServers() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-runs-')));
  process.argv.push(`--user-data=${join(folder, 'user-data')}`);
  vi.resetModules();
  const broadcast = await import('../../../broadcast');
  const list = await import('../../../serverList');
  const services = await import('../../../mcServerContainerManagement');
  const runtime = await import('../..');
  const page = new WatchingWindow();
  broadcast.setBroadcastRendererWindow(page.window);
  runtime.registerServerLiveHandlers();
  runtime.registerServerRunHandlers({
    mainWindow: () => page.window,
    desktop: { openPath: async () => {}, openLink: async () => {} },
  });
  return {
    folder,
    page,
    list,
    services,
    runtime,
    /** Adds a server whose game is the stand-in. */
    async addServer(
      id: string,
      fields: Partial<StoredServer> = {},
      game: InstalledGame = {},
    ): Promise<string> {
      const serverPath = join(folder, id);
      await installGame(serverPath, game);
      await list.upsertServerInList({ id, name: id, serverPath, serverType: 'vanilla', ram: 256, ...fields });
      return serverPath;
    },
    async leave(): Promise<void> {
      await runtime.stopAllServers();
      await services.stopAllMcServers();
      rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    },
  };
}
