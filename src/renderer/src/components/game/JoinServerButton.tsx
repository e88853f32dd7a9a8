import { Lock, Play } from 'lucide-react';
import type { CloudServerRow } from '#shared/types/backend-rows';
import { readCloudServer } from '../../lib/cloud-rows';
import { toastFailure } from '../../lib/failure-text';
import { useTranslation } from '../../locales/useTranslation';
import { ButtonWithReason } from '../ui/ButtonWithReason';
import { joinServer } from './client-launch';
import { optionsForCloudServer } from './join-options';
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
  readonly onJoined?: () => void;
}

/** Joins another user's server, or explains why that is not possible now. */
export function JoinServerButton(props: Props) {
  const { server, ownerName, origin, variant, label, labelClass, className, onJoined } = props;
  const { t } = useTranslation('common');
  const hasAccount = useMinecraftAccountsStore((state) => selectActiveAccount(state) !== undefined);
  const obstacle = launchObstacle(server, hasAccount);
  const isLocked = accountObstacle(server, hasAccount) !== undefined;
  const join = async () => {
    if (!server) return;
    let serverWithMods = server;
    try {
      // Rows from lists do not contain the mods.
      if (server.required_mods === undefined) serverWithMods = (await readCloudServer(server.id)) ?? server;
    } catch (problem) {
      return toastFailure(t('dashboard:publicServers.failedToFetchServers'), problem);
    }
    if (await joinServer(optionsForCloudServer(serverWithMods, { ownerName, origin }))) onJoined?.();
  };
  return (
    <ButtonWithReason
      variant={variant}
      reason={obstacle && t(obstacle)}
      aria-label={label}
      aria-description={server?.server_name}
      className={className}
      onClick={() => void join()}
    >
      {isLocked ? <Lock aria-hidden /> : <Play className="fill-current" aria-hidden />}
      <span className={labelClass}>{label}</span>
    </ButtonWithReason>
  );
}
