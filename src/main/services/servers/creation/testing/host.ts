/*
 * Connects the host's handlers to a test window and lets a test act just before any step of a
 * creation. `openHost` registers the handlers, so requests sent with `ask` have something to
 * answer them, and the progress comes back as messages that `page` has received. The caller and
 * the wrapped steps share the `steps` object.
 */
import type { CompactWizardRequest, WizardCreationUiUpdate } from '#shared/types/contract/servers/creation';
import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/types/core/ipc-contract';
import { receiveFromPage } from '../../../../channels';
import { createServer, prepareServer, serverWorkflows } from '../../../../workflows';
import { setBroadcastRendererWindow } from '../../../app/broadcast';
import { registerServerListHandlers } from '../../list';
import * as live from '../../live';
import * as running from '../../running';
import { WatchingWindow } from '../../running/testing/window';
import { type Creation, registerMinecraftHandlers } from '..';

type Interference = (step: string, creation: Creation) => unknown;

/** Registers the host services that a creation needs, with a test window. */
export function openHost() {
  const steps: { before?: Interference } = {};
  // `steps.before` is looked up when a step runs, not here, so a test can set or change it long
  // after the handlers were registered.
  const watched = createServer.map((step) => ({
    ...step,
    run: async (creation: Creation, ...limits: [AbortSignal, number?]) => {
      // Awaited, so that an asynchronous interference ends before the step begins. A rejection
      // here means that `step.run` is not called at all.
      await steps.before?.(step.name, creation);
      return step.run(creation, ...limits);
    },
  }));
  const page = new WatchingWindow(receiveFromPage);
  setBroadcastRendererWindow(page.window);
  registerServerListHandlers({ ...live, ...running });
  live.registerServerLiveHandlers();
  running.registerServerRunHandlers({
    workflows: serverWorkflows,
    mainWindow: () => page.window,
    desktop: { openPath: async () => {}, openLink: async () => {} },
  });
  registerMinecraftHandlers({ workflow: watched, preparation: prepareServer });

  // Ties the type of the answer to the channel, so that callers need no casts of their own.
  const ask = <Channel extends RequestChannel>(channel: Channel, ...args: RequestArgs<Channel>) =>
    page.ask(channel, ...args) as Promise<RequestAnswer<Channel>>;
  return {
    page,
    /** Set `before` to interfere with the steps of creations. If it throws, the step fails. */
    steps,
    /** The progress messages of all creations. */
    updates: () => page.received<WizardCreationUiUpdate>('wizard-creation-ui-update'),
    ask,
    create: (request: CompactWizardRequest) => ask('wizard-run-creation-pipeline', request),
    retryTunnels: (request: CompactWizardRequest) => ask('wizard-retry-tunnel-provision', request),
    cancel: (serverId: string) => ask('cancel-server-startup', { serverId }),
  };
}
