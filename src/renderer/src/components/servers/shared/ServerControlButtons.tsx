import { Ellipsis, Play, Square, X } from 'lucide-react';
import { useNavigate } from 'react-router';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useTranslation } from '../../../locales/useTranslation';
import { openServerDashboard } from '../../../stores/server-dashboard';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { Menu } from '../../ui/Menu';
import type { MenuEntry } from '../../ui/menu-entries';
import { controlServer, usePendingControl } from './server-controls';

/** What the one button does that is always there. It stays the same element, and so keeps the focus. */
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
  readonly serverId: string;
  readonly menu: readonly MenuEntry[];
  /** How "Start" looks: the main action of the screen, or of one card among many. */
  readonly startVariant: 'main' | 'soft';
}

/** Starts and ends one server: always what its status allows. */
export function ServerControlButtons({ serverId, menu, startVariant }: Props) {
  const { t } = useTranslation('common');
  const status = useLiveStatus(serverId, (live) => live.status) ?? 'offline';
  const pending = usePendingControl(serverId);
  const { control, label, icon } = MAIN[status];
  const navigate = useNavigate();
  const openConsole = () => openServerDashboard({ serverId, tab: 'console', navigate });
  return (
    <>
      <Button
        variant={status === 'offline' ? startVariant : 'plain'}
        loading={status === 'stopping' || pending === control}
        onClick={() => void controlServer(serverId, control, openConsole)}
      >
        {icon}
        {t(label)}
      </Button>
      <Menu entries={menu} align="start">
        <IconButton
          label={t('serverControl.moreActions')}
          loading={pending === 'restart' || pending === 'kill'}
        >
          <Ellipsis />
        </IconButton>
      </Menu>
    </>
  );
}
