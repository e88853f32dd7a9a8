/*
 * Connects the window's channels for running servers to the functions that start, stop, restart
 * and update them. Handlers that take a target first bring it into one form and answer a missing
 * id with a fixed error. Console commands pass through here too, and a typed stop is diverted to
 * the regular stop of the server.
 */
import type { ServerTarget } from '#shared/types/contract/servers/running';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { sendCommand, sendPlayerCommand } from '../live';
import { type JavaSecurityParts, registerJavaSecurityHandlers } from './java-security';
import { updatePaperBuildToLatest } from './paper-update';
import { refusal } from './run-end';
import type { ServerWorkflows } from './runner';
import {
  cancelStartingServer,
  isServerActive,
  provideServerWorkflows,
  restartExistingServer,
  startExistingServer,
  stopExistingServer,
} from './servers';

const NO_SERVER = { success: false, error: 'Server ID is required' } as const;

/** The window sends either a server id or an object with id and options. */
const read = <Options extends object>(target: ServerTarget<Options>) =>
  (typeof target === 'string' ? { serverId: target } : target) as { serverId: string } & Partial<Options>;

/**
 * The workflows are handed over before the first channel is registered, so no request can arrive
 * ahead of them.
 */
export function registerServerRunHandlers({
  workflows,
  ...parts
}: JavaSecurityParts & { readonly workflows: ServerWorkflows }): void {
  provideServerWorkflows(workflows);
  handle(IPC_CHANNELS.START_EXISTING_SERVER, async (_event, target) => {
    const { serverId, ...options } = read(target);
    return serverId ? startExistingServer(serverId, options) : NO_SERVER;
  });
  handle(IPC_CHANNELS.STOP_EXISTING_SERVER, async (_event, target) => {
    const { serverId, ...options } = read(target);
    return serverId ? stopExistingServer(serverId, options) : NO_SERVER;
  });
  handle(IPC_CHANNELS.RESTART_EXISTING_SERVER, async (_event, target) => {
    const { serverId, ...options } = read(target);
    return serverId ? restartExistingServer(serverId, options) : NO_SERVER;
  });
  handle(IPC_CHANNELS.CANCEL_SERVER_START, async (_event, target) => {
    const { serverId, ...options } = read(target);
    return serverId ? cancelStartingServer(serverId, options) : NO_SERVER;
  });
  // A rejection becomes an ordinary answer here, so the window gets a result instead of a failed
  // call.
  handle(IPC_CHANNELS.UPDATE_PAPER_BUILD_TO_LATEST, async (_event, serverId) =>
    serverId ? updatePaperBuildToLatest(serverId).catch(refusal) : NO_SERVER,
  );
  // This channel returns nothing to the window: a server that is not active is skipped, and a
  // failed stop appears only in the log.
  handle(IPC_CHANNELS.SERVER_STOP, async (_event, { serverId }) => {
    if (!isServerActive(serverId)) return;
    const stopped = await stopExistingServer(serverId);
    if (!stopped.success) console.error(`[ServerStop] Failed to stop for ${serverId}:`, stopped.error);
  });
  handle(IPC_CHANNELS.SERVER_SEND_COMMAND, async (_event, { serverId, command, awaitsAnswer }) => {
    // For example, "say hi", a line break and "list" become the single command "say hi list".
    const line = command.replace(/\s*[\r\n]+\s*/g, ' ').trim(); // the game runs each line as a command
    // Matches exactly "stop" or "/stop". Something like "stop now", or a stop for an inactive
    // server, is passed on as an ordinary command.
    if (/^\/?stop$/.test(line) && isServerActive(serverId)) {
      // Through the runner, so that the server does not restart as after a crash.
      void stopExistingServer(serverId);
      // The stop is not awaited, so this answer means that it was requested, not that the game has
      // ended.
      return { success: true, sent: true };
    }
    // Only on this path does the answer include what the game command returned; otherwise it just
    // tells whether the line was sent.
    if (awaitsAnswer) return { success: true, ...(await sendPlayerCommand(serverId, line)) };
    return { success: true, sent: await sendCommand(serverId, line) };
  });
  registerJavaSecurityHandlers(parts);
}
