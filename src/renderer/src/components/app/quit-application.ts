import { openDialog } from '../../lib/dialog-events';
import { host } from '../../lib/host';
import { useServerListStore } from '../../stores/useServerListStore';
import { unfinishedServers, useServerStartupStore } from '../../stores/useServerStartupStore';
import { navigateWithDashboardLeaveGuard } from '../../stores/useUIStateStore';

/** Ends the application properly, whatever closing the window is set to do. */
export const quitApplication = (): void => host().ipc.send('QUIT_DECIDED');

/** The same, but asks first if unsaved changes or unfinished servers would be lost. */
export const quitOrAsk = (): Promise<void> =>
  navigateWithDashboardLeaveGuard(() => {
    const { installations } = useServerStartupStore.getState();
    const unfinished = unfinishedServers(installations, useServerListStore.getState().servers);
    if (unfinished.length > 0) openDialog('unfinished-servers');
    else quitApplication();
  });
