import { Ellipsis, Gamepad2, Play, Square, X } from 'lucide-react';
import { useNavigate } from 'react-router';
import type { ServerRecord } from '#shared/types/server-record';
import { pressMainButton, usePendingControl } from '../../../hooks/server-controls';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { openServerDashboard } from '../../../stores/server-dashboard';
import { joinOwnServer, useCanJoin, useUnavailableReason } from '../../game/own-servers';
import { Button } from '../../ui/Button';
import { ButtonWithReason } from '../../ui/ButtonWithReason';
import { IconButton } from '../../ui/IconButton';
import { Menu } from '../../ui/Menu';
import type { MenuEntry } from '../../ui/menu-entries';

/** The main button's action for each status. All use the same element, so that the button keeps the focus. */
const MAIN = {
  offline: {
    control: 'start',
    label: 'serverControl.start',
    icon: <Play className="fill-current" aria-hidden />,
  },
  starting: { control: 'cancel', label: 'common.cancel', icon: <X aria-hidden /> },
  online: { control: 'stop', label: 'serverControl.stop', icon: <Square aria-hidden /> },
  stopping: { control: 'stop', label: 'serverControl.stop', icon: <Square aria-hidden /> },
} as const;

interface Props {
  readonly server: ServerRecord;
  readonly menu: readonly MenuEntry[];
  /** The style of "Start" and "Join": 'main' in the dashboard, 'soft' on the cards of a list. */
  readonly mainVariant: 'main' | 'soft';
}

/** The buttons to start, join and stop a server, depending on its status. */
export function ServerControlButtons({ server, menu, mainVariant }: Props) {
  const { t } = useTranslation('common');
  const { id: serverId } = server;
  const status = useLiveStatus(serverId, (live) => live.status) ?? 'offline';
  const pending = usePendingControl(serverId);
  const { control, label, icon } = MAIN[status];
  const obstacle = useUnavailableReason(server);
  const navigate = useNavigate();
  const openConsole = () => openServerDashboard({ serverId, tab: 'console', navigate });
  const canJoin = useCanJoin(server);
  const isInHeader = mainVariant === 'main';
  // In a list of cards, the accessible names contain the server's name.
  const serverName = isInHeader ? undefined : server.name;
  return (
    <>
      {canJoin && (
        <Button
          variant={mainVariant}
          aria-description={serverName}
          onClick={() => void joinOwnServer(server)}
        >
          {isInHeader ? <Gamepad2 aria-hidden /> : <Play className="fill-current" aria-hidden />}
          {t('serverControl.join')}
        </Button>
      )}
      <ButtonWithReason
        variant={status !== 'offline' || obstacle ? 'plain' : mainVariant}
        reason={status === 'offline' && obstacle ? t(obstacle) : undefined}
        aria-description={serverName}
        title={canJoin && isInHeader ? t(label) : undefined}
        loading={status === 'stopping' || pending === control}
        onClick={() => pressMainButton(serverId, control, openConsole)}
      >
        {icon}
        {/* In a narrow header, the label does not fit beside "Join". */}
        <span className={cx(canJoin && isInHeader && 'max-[56rem]:sr-only')}>{t(label)}</span>
      </ButtonWithReason>
      <Menu entries={menu} align="start">
        <IconButton
          label={t('serverControl.moreActions')}
          aria-description={serverName}
          loading={['restart', 'restartWithoutMods', 'kill'].includes(pending ?? '')}
        >
          <Ellipsis />
        </IconButton>
      </Menu>
    </>
  );
}
