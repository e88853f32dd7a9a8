import { type ReactNode, useEffect, useRef } from 'react';
import { useNavigate } from 'react-router';
import { wantsTunnel } from '#shared/rules/wizard-config';
import type { WizardConfig } from '#shared/types/wizard-config';
import { useBusy } from '../../../../hooks/useBusy';
import { ROUTES } from '../../../../lib/routes';
import { waitsForAgreement } from '../../../../stores/useNoticeStore';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useServerStartupStore } from '../../../../stores/useServerStartupStore';
import { tunnelNeedsOf } from '../../creation/tunnel-needs';
import { useTunnelChoice } from '../../creation/useTunnelChoice';

/** The creation that has been given these choices. */
export const creationOf = (config: WizardConfig) =>
  [...useServerStartupStore.getState().installations.values()].find(
    ({ savedConfigSnapshot }) => savedConfigSnapshot === config,
  );

interface Launch {
  readonly launch: () => void;
  readonly isLaunching: boolean;
  /** What has to be asked before it begins. */
  readonly question: ReactNode;
}

/**
 * Hands what was chosen over to a creation and shows its progress. The creation keeps its own copy: the wizard is free
 * for the next server at once, and nothing that becomes of this one touches it.
 */
export function useLaunch(): Launch {
  const navigate = useNavigate();
  const { choose, question } = useTunnelChoice();
  /** A second click would make a second server in the same folder. */
  const isBegun = useRef(false);
  const { isBusy: isLaunching, during } = useBusy();
  /** Whoever has gone back meanwhile decides anew. */
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  const begin = async () => {
    const current = () => useServerConfigStore.getState().config;
    const choice = wantsTunnel(current()) ? await choose(tunnelNeedsOf(current())) : {};
    if (!choice || !isShown.current) return false;
    const config = current(); // the region may have been changed meanwhile
    void useServerStartupStore.getState().startServerSetup(config, choice.selection);
    const begun = creationOf(config);
    if (!begun) return false; // there are too many already, which the user has been told
    navigate(`${ROUTES.serverStartup}?${new URLSearchParams({ serverId: begun.serverId })}`);
    return true;
  };
  const launch = async () => {
    if (isBegun.current || waitsForAgreement(() => void launch())) return;
    isBegun.current = true;
    isBegun.current = (await during(begin)) ?? false;
  };
  return { launch: () => void launch(), isLaunching, question };
}
