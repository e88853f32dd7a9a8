import type { CompactWizardRequest, WizardCreationUiUpdate } from '#shared/types/contract/servers/creation';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/types/core/ipc-contract';
import { receiveFromPage } from '../../../../channels';
import type { ShellWindow } from '../../../../shell';
import { createServer, prepareServer, serverWorkflows } from '../../../../workflows';
import { setBroadcastRendererWindow } from '../../../app/broadcast';
import { registerServerListHandlers } from '../../list';
import * as live from '../../live';
import * as running from '../../running';
import { registerMinecraftHandlers } from '..';

/** Registers the host services that a creation needs, with a test window that requests servers and records progress. */
export function openHost(onUpdate: (update: WizardCreationUiUpdate) => void) {
  const answers = new Map<number, (said: ToPage) => void>();
  const window = {
    destroyed: false,
    show: async () => {},
    post(said: ToPage) {
      if (said.kind !== 'event') answers.get(said.id)?.(said);
      else if (said.channel === 'wizard-creation-ui-update') onUpdate(said.args[0] as WizardCreationUiUpdate);
    },
  } as Partial<ShellWindow> as ShellWindow;

  setBroadcastRendererWindow(window);
  registerServerListHandlers({ ...live, ...running });
  live.registerServerLiveHandlers();
  running.registerServerRunHandlers({
    workflows: serverWorkflows,
    mainWindow: () => window,
    desktop: { openPath: async () => {}, openLink: async () => {} },
  });
  registerMinecraftHandlers({ workflow: createServer, preparation: prepareServer });

  const ask = <Channel extends RequestChannel>(
    channel: Channel,
    ...args: RequestArgs<Channel>
  ): Promise<RequestAnswer<Channel>> =>
    new Promise((resolve, reject) => {
      const id = answers.size;
      answers.set(id, (said) => {
        if (said.kind === 'answer') resolve(said.value as RequestAnswer<Channel>);
        else reject(new Error(JSON.stringify(said)));
      });
      void receiveFromPage(window, { kind: 'request', id, channel, args });
    });
  return {
    ask,
    create: (request: CompactWizardRequest) => ask('wizard-run-creation-pipeline', request),
    retryTunnels: (request: CompactWizardRequest) => ask('wizard-retry-tunnel-provision', request),
    cancel: (serverId: string) => ask('cancel-server-startup', { serverId }),
  };
}
