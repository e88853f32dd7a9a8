import { openDialog } from '../../lib/dialog-events';
import { quitApplication } from '../../lib/quit-application';
import { useServerListStore } from '../../stores/useServerListStore';
import { unfinishedServers, useServerStartupStore } from '../../stores/useServerStartupStore';
import { navigateWithDashboardLeaveGuard } from '../../stores/useUIStateStore';

/** Ends the application, but asks first if unsaved changes or unfinished servers would be lost. */
export const quitOrAsk = (): Promise<void> =>
  navigateWithDashboardLeaveGuard(() => {
    const { installations } = useServerStartupStore.getState();
    const unfinished = unfinishedServers(installations, useServerListStore.getState().servers);
    if (unfinished.length > 0) openDialog('unfinished-servers');
    else quitApplication();
  });
