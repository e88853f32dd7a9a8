import { Ellipsis, OctagonX, Play, RotateCw, Square, X } from 'lucide-react';
import { useNavigate } from 'react-router';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { openServerDashboard } from '../../../lib/server-dashboard';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { IconButton } from '../../ui/IconButton';
import { Menu } from '../../ui/Menu';
import { controlServer, type ServerControl, usePendingControl } from './server-controls';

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

/** Starts and ends one server: always what its status allows. */
export function ServerControlButtons({ serverId }: { readonly serverId: string }) {
  const { t } = useTranslation('common');
  const status = useLiveStatus(serverId, (live) => live.status) ?? 'offline';
  const pending = usePendingControl(serverId);
  const { control, label, icon } = MAIN[status];
  const navigate = useNavigate();
  const openConsole = () => openServerDashboard({ serverId, tab: 'console', navigate });
  const ask = (wish: ServerControl) => void controlServer(serverId, wish, openConsole);

  return (
    <>
      <Button
        variant={status === 'offline' ? 'soft' : 'plain'}
        loading={status === 'stopping' || pending === control}
        onClick={() => ask(control)}
      >
        {icon}
        {t(label)}
      </Button>
      {(status === 'online' || status === 'stopping') && (
        <Menu
          align="start"
          entries={[
            {
              kind: 'action',
              id: 'restart',
              label: t('serverControl.restart'),
              icon: <RotateCw aria-hidden />,
              disabled: status === 'stopping',
              onSelect: () => ask('restart'),
            },
            {
              kind: 'action',
              id: 'kill',
              label: t('serverControl.kill'),
              icon: <OctagonX aria-hidden />,
              danger: true,
              onSelect: () => ask('kill'),
            },
          ]}
        >
          <IconButton
            label={t('serverControl.moreActions')}
            loading={pending === 'restart' || pending === 'kill'}
          >
            <Ellipsis />
          </IconButton>
        </Menu>
      )}
    </>
  );
}
