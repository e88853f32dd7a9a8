import { useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { CloseBehavior } from '#shared/types/preferences';
import { useBusy } from '../../hooks/useBusy';
import { host } from '../../lib/host';
import { useTranslation } from '../../locales/useTranslation';
import { navigateWithDashboardLeaveGuard } from '../../stores/useUIStateStore';
import { Button } from '../ui/Button';
import { CardRadioGroup } from '../ui/CardRadioGroup';
import { Dialog } from '../ui/Dialog';
import { useCloseOptions } from './useCloseOptions';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Asks once what closing the window should do. The host stores the answer and acts on it at once. */
export function CloseBehaviorDialog({ open, onOpenChange }: Props) {
  const { t } = useTranslation('common');
  const [selectedBehavior, setSelectedBehavior] = useState<CloseBehavior>('tray');
  const { isBusy: isConfirming, during } = useBusy();

  const apply = async () => {
    try {
      await host().ipc.invoke(IPC_CHANNELS.APPLY_CLOSE_BEHAVIOR_AND_CLOSE, selectedBehavior);
    } catch {
      // After a failure the window stays open, and closing it asks again.
    }
    onOpenChange(false);
  };
  const confirm = () =>
    during(async () => {
      // A hidden window keeps its unsaved changes.
      if (selectedBehavior === 'tray') return apply();
      let applied: Promise<void> | undefined;
      await navigateWithDashboardLeaveGuard(() => {
        applied = apply();
      });
      // Otherwise the dashboard first asks about unsaved changes, and then continues itself.
      if (applied) await applied;
      else onOpenChange(false);
    });

  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('closeBehavior.title')}
      description={t('closeBehavior.description')}
      footerNote={<p className="text-xs text-muted">{t('closeBehavior.remember')}</p>}
      footer={
        <Button variant="main" className="min-w-28" disabled={isConfirming} onClick={() => void confirm()}>
          {isConfirming ? t('common.saving') : t('closeBehavior.continue')}
        </Button>
      }
    >
      <CardRadioGroup
        label={t('closeBehavior.title')}
        value={selectedBehavior}
        onValueChange={setSelectedBehavior}
        options={useCloseOptions()}
      />
    </Dialog>
  );
}
