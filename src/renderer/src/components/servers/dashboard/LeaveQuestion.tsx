import { useEffect, useState } from 'react';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { useUnsavedChanges } from '../../../hooks/useUnsavedChanges';
import { afterClick } from '../../../lib/after-click';
import { useTranslation } from '../../../locales/useTranslation';
import { useUIStateStore } from '../../../stores/useUIStateStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';

interface Props {
  /** One sentence that names the unsaved changes. */
  readonly description: string;
  readonly isUnsaved: boolean;
  readonly isSaving: boolean;
  /** Waits for a running save, and resolves with whether unsaved changes remain. */
  readonly hasChanges: () => Promise<boolean>;
  /** Saves the changes. `stay` closes the dialog when the user first has to correct something. */
  readonly onSave: (stay: () => void) => void;
  readonly onDiscard: () => void;
}

/** Keeps the user on the screen until they save or discard their changes. */
export function LeaveQuestion({ description, isUnsaved, isSaving, onSave, onDiscard, ...props }: Props) {
  const { t } = useTranslation(['dashboard', 'common']);
  const [leave, setLeave] = useState<() => void>();
  const hasChanges = useStableCallback(props.hasChanges);
  const stay = () => setLeave(undefined);

  useEffect(() => {
    const { setDashboardLeaveGuard } = useUIStateStore.getState();
    setDashboardLeaveGuard(async (proceed) => {
      if (!(await hasChanges())) return false;
      await afterClick();
      setLeave(() => proceed);
      return true;
    });
    return () => setDashboardLeaveGuard(null);
  }, [hasChanges]);

  useUnsavedChanges(isUnsaved || isSaving);

  useEffect(() => {
    if (!leave || isUnsaved || isSaving) return;
    setLeave(undefined);
    leave();
  }, [leave, isUnsaved, isSaving]);

  return (
    <Dialog
      open={leave !== undefined}
      onOpenChange={(open) => !open && !isSaving && stay()}
      title={t('server.unsavedChangesTitle')}
      description={description}
      footer={
        <>
          <Button variant="quiet" disabled={isSaving} onClick={stay}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" disabled={isSaving} onClick={onDiscard}>
            {t('server.discardChanges')}
          </Button>
          <Button variant="main" loading={isSaving} onClick={() => onSave(stay)}>
            {t(isSaving ? 'server.saving' : 'server.saveAndProceed')}
          </Button>
        </>
      }
    />
  );
}
