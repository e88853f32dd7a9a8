import { useRef } from 'react';
import { useNavigate } from 'react-router';
import type { WizardConfig } from '#shared/types/wizard-config';
import { ROUTES } from '../../../../lib/routes';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useServerStartupStore } from '../../../../stores/useServerStartupStore';

/** The creation that has been given these choices. */
export const creationOf = (config: WizardConfig) =>
  [...useServerStartupStore.getState().installations.values()].find(
    ({ savedConfigSnapshot }) => savedConfigSnapshot === config,
  );

/**
 * Hands what was chosen over to a creation and shows its progress. The creation keeps its own copy: the wizard is free
 * for the next server at once, and nothing that becomes of this one touches it.
 */
export function useLaunch(): () => void {
  const navigate = useNavigate();
  const isLaunched = useRef(false);
  return () => {
    // A second click would make a second server in the same folder.
    if (isLaunched.current) return;
    const { config } = useServerConfigStore.getState();
    void useServerStartupStore.getState().startServerSetup(config);
    const begun = creationOf(config);
    if (!begun) return; // there are too many already, which the user has been told
    isLaunched.current = true;
    navigate(`${ROUTES.serverStartup}?${new URLSearchParams({ serverId: begun.serverId })}`);
  };
}
