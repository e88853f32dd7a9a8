/*
 * Picks the controls for one server from two inputs: its live status decides which buttons exist,
 * and the pending control decides which of them shows as loading. Each click goes to
 * `controlServer` with the server's id and an action name; nothing is kept in this component, so
 * the buttons change only when those inputs do.
 */
import { Ellipsis, OctagonX, Play, RotateCw, Square, X } from 'lucide-react';
import { useLiveStatus } from '../../hooks/serverHooks';
import { useTranslation } from '../../locales/useTranslation';
import { Button } from '../ui/Button';
import { IconButton } from '../ui/IconButton';
import { Menu } from '../ui/Menu';
import { controlServer, usePendingControl } from './serverControls';

/** Starts and ends one server: always what its status allows. */
export function ServerControlButtons({ serverId }: { readonly serverId: string }) {
  const { t } = useTranslation('common');
  // A server without a live status counts as offline and gets the start button.
  const status = useLiveStatus(serverId, (live) => live.status) ?? 'offline';
  const pending = usePendingControl(serverId);

  if (status === 'offline') {
    return (
      <Button
        variant="soft"
        loading={pending === 'start'}
        onClick={() => void controlServer(serverId, 'start')}
      >
        <Play className="fill-current" aria-hidden />
        {t('serverControl.start')}
      </Button>
    );
  }
  // While starting, cancel is the sole control; stop, restart and kill appear once this status has
  // passed.
  if (status === 'starting') {
    return (
      <Button loading={pending === 'cancel'} onClick={() => void controlServer(serverId, 'cancel')}>
        <X aria-hidden />
        {t('common.cancel')}
      </Button>
    );
  }
  // Reached by every status other than 'offline' and 'starting', so 'stopping' lands here as well
  // and keeps the stop button loading even if no control is pending.
  return (
    <>
      <Button
        loading={status === 'stopping' || pending === 'stop'}
        onClick={() => void controlServer(serverId, 'stop')}
      >
        <Square aria-hidden />
        {t('serverControl.stop')}
      </Button>
      <Menu
        align="start"
        entries={[
          {
            kind: 'action',
            id: 'restart',
            label: t('serverControl.restart'),
            icon: <RotateCw aria-hidden />,
            disabled: status !== 'online',
            onSelect: () => void controlServer(serverId, 'restart'),
          },
          {
            kind: 'action',
            id: 'kill',
            label: t('serverControl.kill'),
            icon: <OctagonX aria-hidden />,
            danger: true,
            // Unlike restart, this entry has no `disabled` condition, so it can still be chosen
            // while the status is 'stopping'.
            onSelect: () => void controlServer(serverId, 'kill'),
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
    </>
  );
}
