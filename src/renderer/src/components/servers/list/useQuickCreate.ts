import { type ReactNode, useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { useIsShown } from '../../../hooks/useIsShown';
import { announce } from '../../../lib/announce';
import { toastFailure } from '../../../lib/failure-text';
import { isScreenCovered } from '../../../lib/open-layer';
import { ROUTES } from '../../../lib/routes';
import { useTranslation } from '../../../locales/useTranslation';
import { requiresAgreement } from '../../../stores/useNoticeStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { navigateWithDashboardLeaveGuard } from '../../../stores/useUIStateStore';
import { useUserPreferencesGlobalStore } from '../../../stores/useUserPreferencesGlobalStore';
import { tunnelNeedsOf } from '../creation/tunnel-needs';
import { useTunnelChoice } from '../creation/useTunnelChoice';
import { type TemplateKind, templateConfig } from './quick-create';

export interface QuickCreate {
  /** True until the creation has started and appears in the list. */
  readonly isPreparing: boolean;
  /** Without a version, the newest suitable one is used. */
  readonly create: (kind: TemplateKind, version?: string) => void;
  /** The dialog that the user has to answer first. */
  readonly question: ReactNode;
}

/** Long enough for a user who is busy with something else. */
const TOAST_MS = 20_000;

/** A user with an open dialog or a focused text field is not moved to another screen. */
const isUserBusy = (): boolean =>
  isScreenCovered() || document.activeElement?.matches('input, textarea') === true;

/** Creates a server with one click. If the user stays on the home screen, the result then opens. */
export function useQuickCreate(): QuickCreate {
  const { t } = useTranslation(['dashboard', 'setup']);
  const navigate = useNavigate();
  const { choose, question } = useTunnelChoice();
  const [isPreparing, setIsPreparing] = useState(false);
  const isShown = useIsShown();

  const create = async (kind: TemplateKind, version?: string) => {
    if (isPreparing || requiresAgreement(() => void create(kind, version))) return;
    // Checked first, before the user has to answer questions in vain.
    if (!useServerStartupStore.getState().canStartInstallation()) {
      toast.warning(t('serversList.installationLimitReached'), {
        description: t('serversList.installationLimitDesc'),
      });
      return;
    }
    const folder = useUserPreferencesGlobalStore.getState().defaultServerDirectory;
    if (!folder) {
      toast.error(t('localServers.serverLocationRequired'), {
        description: t('localServers.serverLocationRequiredDesc'),
      });
      return;
    }
    setIsPreparing(true);
    try {
      const config = await templateConfig(kind, folder, version);
      const choice = await choose(tunnelNeedsOf(config));
      setIsPreparing(false);
      if (!choice) return;
      const finished = useServerStartupStore.getState().startServerSetup(config, choice.selection);
      announce(`${config.serverName}: ${t('localServers.installing')}`);
      const { getInstallingServers } = useServerStartupStore.getState();
      const wasAlone = getInstallingServers().length === 1;
      const serverId = await finished;
      const install = serverId && useServerStartupStore.getState().installations.get(serverId);
      const isAlone = getInstallingServers().every((other) => other.serverId === serverId);
      // The result opens only if the user is still on the home screen, has not cancelled this creation, and
      // has no other one.
      if (!install || !isShown.current || !wasAlone || !isAlone) return;
      const open = () => navigate(`${ROUTES.serverStartup}?${new URLSearchParams({ serverId })}`);
      if (!isUserBusy()) return open();
      const hasFailed = install.phase === 'failed';
      toast[hasFailed ? 'error' : 'success'](config.serverName, {
        id: serverId,
        description: t(hasFailed ? 'localServers.installationFailed' : 'stages:minecraftReady'),
        action: { label: t('common.open'), onClick: () => void navigateWithDashboardLeaveGuard(open) },
        duration: TOAST_MS,
      });
    } catch (error) {
      setIsPreparing(false);
      toastFailure(t('localServers.failedToStartServer'), error);
    }
  };
  return { isPreparing, create: (kind, version) => void create(kind, version), question };
}
