/*
 * Finds the server creation that a log or report should describe. It reads the stores once through
 * getState, so the caller gets the state at the time of the call and no later updates.
 */
import type { WizardConfig } from '#shared/types/wizard-config';
import { ROUTES } from '../../../lib/routes';
import type { InstallState } from '../../../stores/install-state';
import { useServerConfigStore } from '../../../stores/useServerConfigStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';

export interface CreationInView {
  readonly config: WizardConfig;
  /** Undefined until the creation has started. */
  readonly install?: InstallState;
}

export interface Place {
  readonly pathname: string;
  readonly search: string;
}

/** The creation on the current screen, or else one that is running or has failed. */
export function creationInView({ pathname, search }: Place): CreationInView | undefined {
  // On the setup screen nothing is installed yet, so the configuration comes without an install.
  if (pathname === ROUTES.setup) return { config: useServerConfigStore.getState().config };
  const { installations, getInstallingServers } = useServerStartupStore.getState();
  const shown =
    pathname === ROUTES.serverStartup
      ? installations.get(new URLSearchParams(search).get('serverId') ?? '')
      : undefined;
  // An id that is missing or unknown also ends up here, and an empty list gives undefined.
  const install = shown ?? getInstallingServers().at(-1);
  return install && { config: install.savedConfigSnapshot, install };
}
