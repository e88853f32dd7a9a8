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
      // Not earlier, because the screen of a removed creation leads home.
      if (isLeaving.current) void useServerStartupStore.getState().cancelSetup(serverId);
    },
    [serverId],
  );
  return () => {
    isLeaving.current = true;
    useServerConfigStore.getState().reopen(savedConfigSnapshot);
    void examineChosenWorld().catch(() => {}); // the next creation reports a missing world
    navigate(ROUTES.setup);
  };
}
