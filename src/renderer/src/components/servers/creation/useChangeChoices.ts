import { useEffect, useRef } from 'react';
import { useNavigate } from 'react-router';
import { ROUTES } from '../../../lib/routes';
import type { InstallState } from '../../../stores/install-state';
import { useServerConfigStore } from '../../../stores/useServerConfigStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { examineChosenWorld } from '../wizard/world/useWorldImport';

/** Leads from a failed creation back into the wizard, with all choices. */
export function useChangeChoices({ serverId, savedConfigSnapshot }: InstallState): () => void {
  const navigate = useNavigate();
  const isLeaving = useRef(false);
  useEffect(
    () => () => {
      // Removed only after the user has left this screen, which would otherwise open the home screen.
      if (isLeaving.current) void useServerStartupStore.getState().cancelSetup(serverId);
    },
    [serverId],
  );
  return () => {
    isLeaving.current = true;
    useServerConfigStore.getState().reopen(savedConfigSnapshot);
    void examineChosenWorld().catch(() => {}); // if the world is missing, the next creation reports that
    navigate(ROUTES.setup);
  };
}
