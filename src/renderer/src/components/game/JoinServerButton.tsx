import { Lock, Play } from 'lucide-react';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { useBusy } from '../../hooks/useBusy';
import { useTranslation } from '../../locales/useTranslation';
import { ButtonWithReason } from '../ui/ButtonWithReason';
import { joinServer } from './client-launch';
import { cloudOptions, readCurrentServer } from './current-options';
import { accountObstacle, launchObstacle } from './launch-obstacle';
import { selectActiveAccount, useMinecraftAccountsStore } from './minecraft-accounts';

interface Props {
  readonly server: CloudServerRow | undefined;
  readonly ownerName?: string;
  readonly origin: 'server_list' | 'friends_tab';
  readonly variant?: 'main' | 'soft' | 'plain';
  readonly label: string;
  /** Classes of the label, for example to hide it when space is short. */
  readonly labelClass?: string;
  readonly className?: string;
  /** Receives the server's current row, or undefined if the server is gone. */
  readonly onRead?: (server: CloudServerRow | undefined) => void;
  readonly onJoined?: () => void;
}

/** Joins another user's server, or explains why that is not possible now. */
export function JoinServerButton(props: Props) {
  const { server, ownerName, origin, variant, label, labelClass, className, onRead, onJoined } = props;
  const { t } = useTranslation('common');
  const hasAccount = useMinecraftAccountsStore((state) => selectActiveAccount(state) !== undefined);
  const { isBusy, during } = useBusy();
  // A player without an account is asked to sign in.
  const obstacle = launchObstacle(server, true);
  const isLocked = accountObstacle(server, hasAccount) !== undefined;
  const readOptions = async () => {
    const current = server && (await readCurrentServer(server));
    if (current !== server) onRead?.(current);
    return cloudOptions(current, { ownerName, origin });
  };
  const join = async () => {
    const options = await during(readOptions, t('dashboard:publicServers.failedToFetchServers'));
    if (options && (await joinServer(options))) onJoined?.();
  };
  return (
    <ButtonWithReason
      variant={variant}
      reason={obstacle && t(obstacle)}
      aria-label={label}
      aria-description={server?.server_name}
      className={className}
      loading={isBusy}
      onClick={() => void join()}
    >
      {isLocked ? <Lock aria-hidden /> : <Play className="fill-current" aria-hidden />}
      <span className={labelClass}>{label}</span>
    </ButtonWithReason>
  );
}
