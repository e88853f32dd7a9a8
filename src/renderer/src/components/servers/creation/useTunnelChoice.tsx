import { type ReactNode, useState } from 'react';
import { toast } from 'sonner';
import type { TunnelSelection } from '#shared/types/tunnels';
import { useIsShown } from '../../../hooks/useIsShown';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import type { PlayerKind } from '../../network/limits/companion';
import { computePlayitLimits } from '../../network/limits/playit-limits';
import { TunnelLimitPrompt } from '../../network/limits/TunnelLimitPrompt';
import { fetchAgentData } from '../../network/tunnel-requests';
import { playersWithoutRoom } from './tunnel-needs';

interface Situation {
  /** The server runs already, so the user cannot choose to start it without a tunnel. */
  readonly isRunning?: boolean;
}

/** The tunnels of a new server. Without a choice, new ones are created. */
interface TunnelChoice {
  readonly selection?: TunnelSelection;
}

interface Question extends Situation {
  readonly needs: readonly PlayerKind[];
  readonly withoutRoom: readonly PlayerKind[];
  /** Called with undefined when the user cancels. */
  readonly answer: (choice: TunnelChoice | undefined) => void;
}

/**
 * How long a creation waits for the tunnel service. If the account has no room for a new tunnel after all,
 * the user learns that when the server is ready.
 */
const LIMIT_MS = 1500;

async function refreshQuotas(): Promise<void> {
  const limit = new Promise((resolve) => setTimeout(resolve, LIMIT_MS));
  await Promise.race([fetchAgentData().catch(() => {}), limit]);
}

/** Asks which existing tunnels a new server should use, if the account has no room for new ones. */
export function useTunnelChoice(): {
  readonly choose: (needs: readonly PlayerKind[], situation?: Situation) => Promise<TunnelChoice | undefined>;
  readonly question: ReactNode;
} {
  const { t } = useTranslation('setup');
  const [asked, setAsked] = useState<Question>();
  const [isOpen, setIsOpen] = useState(false);
  const isShown = useIsShown();

  const choose = async (
    needs: readonly PlayerKind[],
    situation?: Situation,
  ): Promise<TunnelChoice | undefined> => {
    await refreshQuotas();
    const { tunnels, meta } = useTunnelsStore.getState();
    // A user who has left the screen could not answer.
    const withoutRoom = playersWithoutRoom(needs, computePlayitLimits(tunnels, meta));
    if (!isShown.current || withoutRoom.length === 0) return {};
    return new Promise((answer) => {
      setAsked({ ...situation, needs, withoutRoom, answer });
      setIsOpen(true);
    });
  };
  const question = asked && (
    <TunnelLimitPrompt
      open={isOpen}
      onOpenChange={(open) => {
        setIsOpen(open);
        if (!open) asked.answer(undefined); // has no effect after an answer
      }}
      onTunnelSelected={(choice) => {
        if (choice.startWithoutTunnel) {
          toast(t('setup.review.startingWithoutTunnel'), {
            description: t('setup.review.startingWithoutTunnelDesc'),
          });
        }
        asked.answer({ selection: choice.startWithoutTunnel ? 'NONE' : choice });
      }}
      needs={asked.needs}
      withoutRoom={asked.withoutRoom}
      isRunning={asked.isRunning}
    />
  );
  return { choose, question };
}
