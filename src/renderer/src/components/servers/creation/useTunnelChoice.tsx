import { type ReactNode, useState } from 'react';
import { toast } from 'sonner';
import type { TunnelSelection } from '#shared/types/tunnels';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { computePlayitLimits, usePlayitLimits } from '../../network/limits/playit-limits';
import { TunnelLimitPrompt } from '../../network/limits/TunnelLimitPrompt';
import { fetchAgentData } from '../../network/tunnel-requests';
import { needsTunnelLimitPrompt, type TunnelNeeds } from './tunnel-needs';

/** What a new server gets: new tunnels where nothing else is said. */
interface TunnelChoice {
  readonly selection?: TunnelSelection;
}

interface Question {
  readonly needs: TunnelNeeds;
  /** Without a choice, the user does not want to go on. */
  readonly answer: (choice: TunnelChoice | undefined) => void;
}

/** A slow service holds nobody up. Should there be no room after all, that is told when the server plays. */
const LIMIT_MS = 1500;

async function refreshAllowances(): Promise<void> {
  const limit = new Promise((resolve) => setTimeout(resolve, LIMIT_MS));
  await Promise.race([fetchAgentData().catch(() => {}), limit]);
}

/** Finds out which tunnels a new server gets, and asks the user where the account has no room for new ones. */
export function useTunnelChoice(): {
  readonly choose: (needs: TunnelNeeds) => Promise<TunnelChoice | undefined>;
  readonly question: ReactNode;
} {
  const { t } = useTranslation('setup');
  const { tcp, udp } = usePlayitLimits();
  const [asked, setAsked] = useState<Question>();
  const [isOpen, setIsOpen] = useState(false);

  const choose = async (needs: TunnelNeeds): Promise<TunnelChoice | undefined> => {
    await refreshAllowances();
    const { tunnels, meta } = useTunnelsStore.getState();
    if (!needsTunnelLimitPrompt(needs, computePlayitLimits(tunnels, meta))) return {};
    return new Promise((answer) => {
      setAsked({ needs, answer });
      setIsOpen(true);
    });
  };
  const question = asked && (
    <TunnelLimitPrompt
      open={isOpen}
      onOpenChange={(open) => {
        setIsOpen(open);
        if (!open) asked.answer(undefined); // an answer that was given before counts
      }}
      onTunnelSelected={(choice) => {
        if (choice.startWithoutTunnel) {
          toast(t('setup.review.startingWithoutTunnel'), {
            description: t('setup.review.startingWithoutTunnelDesc'),
          });
        }
        asked.answer({ selection: choice.startWithoutTunnel ? 'NONE' : choice });
      }}
      mode={asked.needs === 'both' ? 'geyser' : 'single'}
      javaLimitReached={tcp.atLimit}
      bedrockLimitReached={udp.atLimit}
    />
  );
  return { choose, question };
}
