/*
 * Runs the server list, server runs and backup restores in a child process that has a message
 * channel instead of a window. Messages from the parent are either server records, which go into
 * the list, or page requests; what is posted to the window returns over the same channel. The
 * steps of the restore workflow are wrapped so that a server's id can make one throw or hang.
 * Interrupted restores are finished after the handlers are registered.
 */
import type { Step } from '#node/steps';
import type { FromPage } from '#shared/types/core/bridge-protocol';
import type { StoredServer } from '#shared/types/server-record';
import { receiveFromPage } from '../../channels';
import { setBroadcastRendererWindow } from '../../services/app/broadcast';
import { registerBackupHandlers } from '../../services/servers/backups';
import type { Restore } from '../../services/servers/backups/restore';
import {
  finishInterruptedRestores,
  registerServerListHandlers,
  sendRestoreStates,
  upsertServerInList,
} from '../../services/servers/list';
import * as live from '../../services/servers/live';
import * as running from '../../services/servers/running';
import type { ShellWindow } from '../../shell';
import { serverWorkflows } from '..';
import { restoreBackup } from '../restore-backup';

/*
 * A host whose window is the parent process, which can kill it. A restore fails or pauses at a step if the name of its
 * server says so, such as "fails after stop server".
 */

const troubled = new Set<string>();

/**
 * Trouble comes once per id in a process, so a second try of the same restore gets past the point.
 */
async function reach(point: string, { server: { id } }: Restore): Promise<void> {
  if (!id.endsWith(` ${point}`) || troubled.has(id) || process.argv.includes('--without-trouble')) return;
  troubled.add(id);
  if (id.startsWith('fails')) throw new Error(`Trouble ${point}`);
  process.send?.({ paused: id });
  // Never resolves, so the restore stays at this point until the process ends.
  await new Promise(() => {});
}

const withTrouble = (step: Step<Restore>): Step<Restore> => ({
  ...step,
  async run(restore, signal) {
    await reach(`before ${step.name}`, restore);
    // Started but not awaited yet, so that trouble during a step comes while its work is under
    // way.
    const work = step.run(restore, signal);
    await reach(`during ${step.name}`, restore);
    await work;
    await reach(`after ${step.name}`, restore);
  },
});

registerServerListHandlers({ ...live, ...running });
running.registerServerRunHandlers({
  workflows: serverWorkflows,
  mainWindow: () => undefined,
  desktop: { openPath: async () => {}, openLink: async () => {} },
});
const { restore, end } = restoreBackup;
registerBackupHandlers({ restoreWorkflow: { restore: restore.map(withTrouble), end: end.map(withTrouble) } });

const window: Partial<ShellWindow> = { id: 1, destroyed: false, post: (message) => process.send?.(message) };
setBroadcastRendererWindow(window as ShellWindow);

process.on('message', async (message: FromPage | { readonly server: StoredServer }) => {
  if ('server' in message) await upsertServerInList(message.server);
  else await receiveFromPage(window as ShellWindow, message);
});
process.on('SIGTERM', async () => {
  await running.stopAllServers();
  process.exit(0);
});
process.on('disconnect', () => process.exit(1));

await finishInterruptedRestores();
await sendRestoreStates();
