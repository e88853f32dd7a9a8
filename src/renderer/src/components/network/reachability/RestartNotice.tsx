/*
 * Reads from the live status why players outside have a problem, and shows a warning with a
 * restart button if the reason is one that a restart solves. It keeps no state: the notice goes
 * away as soon as the live status no longer has such a reason.
 */
import { controlServer } from '../../../hooks/server-controls';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { SOLVED_BY_RESTART } from './restart-reasons';

/** Offers a restart while players outside cannot join or talk without one. */
export function RestartNotice({ serverId }: { readonly serverId: string }) {
  const { t } = useTranslation(['dashboard', 'common']);
  const { failureText } = useHostTexts();
  const reason = useLiveStatus(serverId, ({ outside }) => outside);
  // Other reasons are ignored here, because a restart would not help with them.
  if (!reason || !SOLVED_BY_RESTART.includes(reason.code)) return null;
  return (
    <Notice
      tone="warning"
      title={t('publicStatus.needsRestart')}
      className="py-3!"
      action={
        <Button onClick={() => void controlServer(serverId, 'restart')}>
          {t('common:serverControl.restart')}
        </Button>
      }
    >
      {failureText(reason)}
    </Notice>
  );
}
