import { toast } from 'sonner';
import type { ShareServerLogOptions } from '#shared/types/contract/servers/logs';
import { openLatestLogShare } from '../../../lib/dialog-events';
import { t } from '../../../locales/i18n';
import { useUIStateStore } from '../../../stores/useUIStateStore';
import { type CreationInView, creationInView, type Place } from './creation-in-view';
import { buildWizardInstallReport } from './wizard-install-report';

/** A server in creation has no log file yet, so its console output is shared. */
const logOfCreation = async (creation: CreationInView): Promise<ShareServerLogOptions> => {
  const { config, install } = creation;
  return {
    customContent:
      install?.consoleMessages.map(({ text }) => text).join('\n') || 'Waiting for server output...',
    serverName: config.serverName || 'Minecraft Server',
    serverType: config.serverType || 'vanilla',
    extraLogs: { wizard_installation: await buildWizardInstallReport(creation) },
    customMeta: {
      is_wizard_install: true,
      is_complete: install?.phase === 'complete',
      is_error: install?.phase === 'failed',
    },
  };
};

/** Offers to share the log of a creation that is shown, running or failed, or else of the selected server. */
export async function offerCurrentLog(place: Place): Promise<void> {
  const creation = creationInView(place);
  const { selectedServerId } = useUIStateStore.getState();
  if (creation) {
    // A creation that has not started has no id yet.
    const serverId = creation.install?.serverId ?? 'wizard-installing';
    openLatestLogShare({ serverId, shareOptions: await logOfCreation(creation) });
  } else if (selectedServerId) {
    openLatestLogShare({ serverId: selectedServerId });
  } else {
    toast.info(t('serverControl.noServerSelected'), { description: t('serverControl.selectServerFirst') });
  }
}
