/* The host of a member in a process that a test can kill at any moment. Requests are those of the window. */
import type { StoredServer } from '#shared/types/server-record';
import { receiveFromPage } from '../../channels';
import { setBroadcastRendererWindow } from '../../services/app/broadcast';
import { registerAccountHandlers } from '../../services/online/account';
import { registerMirrorHandlers } from '../../services/online/mirror';
import { deleteRowsOfRemovedServers } from '../../services/online/server-rows';
import { registerLocalSetupHandlers } from '../../services/online/shared-settings';
import { registerSharedWorldHandlers } from '../../services/online/shared-worlds';
import { getServerRecord, registerServerListHandlers, upsertServerInList } from '../../services/servers/list';
import * as live from '../../services/servers/live';
import * as running from '../../services/servers/running';
import { WatchingWindow } from '../../services/servers/running/testing/window';
import { answerCommands } from '../../testing/commands';
import { accountWorkflows } from '..';

const page = new WatchingWindow(receiveFromPage);
// Set before the handlers are registered, so that a broadcast sent during registration already has
// a window to go to.
setBroadcastRendererWindow(page.window);
registerServerListHandlers({ ...live, ...running });
registerMirrorHandlers();
deleteRowsOfRemovedServers();
registerLocalSetupHandlers();
registerSharedWorldHandlers();
registerAccountHandlers({
  workflows: accountWorkflows,
  desktop: { openLink: async () => {} },
  // No link is rewritten here: the handlers get back the link they were told.
  originalLink: (told) => told,
});

const commands = {
  ask: (channel: string, ...args: readonly unknown[]) => page.ask(channel, ...args),
  // Waits for the record to be stored, then drops the result, so the command resolves to
  // undefined.
  addServer: async (server: StoredServer) => void (await upsertServerInList(server)),
  record: (serverId: string) => getServerRecord(serverId),
};

/**
 * A test can import this type alone. Importing the module for its values would run the
 * registrations above in the test's own process.
 */
export type Commands = typeof commands;

// Stands last, so that no command is answered before the handlers it may ask for exist.
answerCommands(commands);
