/*
 * Asks for confirmation before the application quits while creations are unfinished, and names the
 * servers concerned. The names come from two stores, so the dialog follows the progress while it
 * is open and closes itself when none is left.
 */
import { useEffect, useState } from 'react';
import { quitApplication } from '../../../lib/quit-application';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { unfinishedServers, useServerStartupStore } from '../../../stores/useServerStartupStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Asks before quitting while servers are being created, because their files would be deleted. */
export function UnfinishedServersDialog({ open, onOpenChange }: Props) {
  const { t } = useTranslation('common');
  const installations = useServerStartupStore((state) => state.installations);
  const servers = useServerListStore((state) => state.servers);
  // A joined string can be compared by value below, and an empty one means that nothing is
  // unfinished.
  const names = unfinishedServers(installations, servers).join(', ');
  // Keeps the text during the closing animation.
  const [shownNames, setShownNames] = useState(names);
  // Setting state during rendering makes React render again at once, and the comparison ends this
  // after one round. Empty names are not taken over: after 'Alpha, Beta', then 'Alpha', then none,
  // the text still says 'Alpha'.
  if (names && names !== shownNames) setShownNames(names);
  const isOver = open && !names;
  // The parent owns the open state, so the request to close belongs in an effect and not in the
  // rendering. It also closes a dialog that was opened with nothing unfinished.
  useEffect(() => {
    if (isOver) onOpenChange(false);
  }, [isOver, onOpenChange]);

  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('closeBehavior.unfinishedTitle')}
      description={t('closeBehavior.unfinishedDescription', { names: shownNames })}
      footer={
        <>
          <Button variant="danger" onClick={quitApplication}>
            {t('closeBehavior.quitAnyway')}
          </Button>
          <Button variant="main" onClick={() => onOpenChange(false)}>
            {t('closeBehavior.wait')}
          </Button>
        </>
      }
    />
  );
}
