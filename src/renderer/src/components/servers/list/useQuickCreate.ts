import { useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { ROUTES } from '../../../lib/routes';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { useUserPreferencesGlobalStore } from '../../../stores/useUserPreferencesGlobalStore';
import { vanillaTemplate } from './quick-create';

export interface QuickCreate {
  /** What the new server needs is being looked up; then it stands among the installations. */
  readonly isPreparing: boolean;
  /** Without a version, it becomes the newest release. */
  readonly createVanilla: (version?: string) => void;
}

/** Creates a server at one press. Whoever waits for it on the home screen is then shown what came of it. */
export function useQuickCreate(): QuickCreate {
  const { t } = useTranslation('dashboard');
  const navigate = useNavigate();
  const [isPreparing, setIsPreparing] = useState(false);
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  const create = async (version?: string) => {
    if (isPreparing) return;
    const folder = useUserPreferencesGlobalStore.getState().defaultServerDirectory;
    if (!folder) {
      toast.error(t('localServers.serverLocationRequired'), {
        description: t('localServers.serverLocationRequiredDesc'),
      });
      return;
    }
    setIsPreparing(true);
    try {
      const config = await vanillaTemplate(folder, version);
      const finished = useServerStartupStore.getState().startServerSetup(config);
      setIsPreparing(false);
      const { getInstallingServers } = useServerStartupStore.getState();
      const wasAlone = getInstallingServers().length === 1;
      const serverId = await finished;
      const isAlone = getInstallingServers().every((install) => install.serverId === serverId);
      // Whoever looks after several of them is not led away by one.
      if (!serverId || !isShown.current || !wasAlone || !isAlone) return;
      const wasCancelled = !useServerStartupStore.getState().installations.has(serverId);
      if (!wasCancelled) navigate(`${ROUTES.serverStartup}?${new URLSearchParams({ serverId })}`);
    } catch (error) {
      setIsPreparing(false);
      const description = error instanceof Error ? error.message : String(error);
      toast.error(t('localServers.failedToStartServer'), { description });
    }
  };
  return { isPreparing, createVanilla: (version) => void create(version) };
}
