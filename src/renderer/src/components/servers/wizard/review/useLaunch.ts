import { type ReactNode, useRef } from 'react';
import { useNavigate } from 'react-router';
import { wantsTunnel } from '#shared/rules/wizard-config';
import type { WizardConfig } from '#shared/types/wizard-config';
import { useBusy } from '../../../../hooks/useBusy';
import { useIsShown } from '../../../../hooks/useIsShown';
import { ROUTES } from '../../../../lib/routes';
import { requiresAgreement } from '../../../../stores/useNoticeStore';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useServerStartupStore } from '../../../../stores/useServerStartupStore';
import { tunnelNeedsOf } from '../../creation/tunnel-needs';
import { useTunnelChoice } from '../../creation/useTunnelChoice';

/** The creation that was started with this configuration. */
export const creationOf = (config: WizardConfig) =>
  [...useServerStartupStore.getState().installations.values()].find(
    ({ savedConfigSnapshot }) => savedConfigSnapshot === config,
  );

interface Launch {
  readonly launch: () => void;
  readonly isLaunching: boolean;
  /** The dialog that the user has to answer first. */
  readonly question: ReactNode;
}

/**
 * Starts the creation and opens its progress screen. The creation has its own copy of the configuration, so
 * the wizard can be used for the next server at once.
 */
export function useLaunch(): Launch {
  const navigate = useNavigate();
  const { choose, question } = useTunnelChoice();
  /** A second click must not create a second server in the same folder. */
  const isBegun = useRef(false);
  const { isBusy: isLaunching, during } = useBusy();
  /** After the user has gone back, a running launch is dropped. */
  const isShown = useIsShown();

  const begin = async () => {
    const current = () => useServerConfigStore.getState().config;
    const choice = wantsTunnel(current()) ? await choose(tunnelNeedsOf(current())) : {};
    if (!choice || !isShown.current) return false;
    const config = current(); // the user may have changed the region meanwhile
    void useServerStartupStore.getState().startServerSetup(config, choice.selection);
    const begun = creationOf(config);
    if (!begun) return false; // the limit is reached, and the user was told
    navigate(`${ROUTES.serverStartup}?${new URLSearchParams({ serverId: begun.serverId })}`);
    return true;
  };
  const launch = async () => {
    if (isBegun.current || requiresAgreement(() => void launch())) return;
    isBegun.current = true;
    isBegun.current = (await during(begin)) ?? false;
  };
  return { launch: () => void launch(), isLaunching, question };
}
