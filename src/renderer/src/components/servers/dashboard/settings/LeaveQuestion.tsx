/*
 * Holds back leaving the dashboard or quitting the app while settings are unsaved. The guard
 * stores the held step and thereby opens the dialog; its buttons only save, discard or cancel. An
 * effect carries out the step as soon as nothing is unsaved or being written, so a save that
 * leaves changes behind keeps the dialog open.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { navigateWithDashboardLeaveGuard, useUIStateStore } from '../../../../stores/useUIStateStore';
import { Button } from '../../../ui/Button';
import { Dialog } from '../../../ui/Dialog';
import { isChanged } from './save';
import type { SettingsSession } from './settings-session';

/** Keeps the user here while something is not saved, until it is decided what becomes of that. */
export function LeaveQuestion({ session }: { readonly session: SettingsSession }) {
  const { t } = useTranslation(['dashboard', 'common']);
  const [leave, setLeave] = useState<() => void>();
  const isUnsaved = useStore(session.store, ({ changes }) => isChanged(changes));
  const isSaving = useStore(session.store, ({ writes }) => writes.length > 0);

  useEffect(() => {
    const { setDashboardLeaveGuard } = useUIStateStore.getState();
    setDashboardLeaveGuard(async (proceed) => {
      // Waits for writes that are already running, so that their changes don't raise a needless
      // question.
      if (session.store.getState().writes.length > 0) await session.save();
      // Something may have been changed while that ran.
      if (!isChanged(session.store.getState().changes)) return false;
      // React calls a function passed to a state setter, so proceed is wrapped in another one to
      // be stored and not run.
      setLeave(() => proceed);
      return true;
    });
    return () => setDashboardLeaveGuard(null);
  }, [session]);

  useEffect(() => {
    // Tells the host about every change of this state, and the cleanup withdraws the mark when the
    // component goes away.
    host().ipc.send('UNSAVED_CHANGES', isUnsaved || isSaving);
    return () => host().ipc.send('UNSAVED_CHANGES', false);
  }, [isUnsaved, isSaving]);
  useEffect(
    () =>
      host().ipc.on(
        'ASK_BEFORE_QUIT',
        () => void navigateWithDashboardLeaveGuard(() => host().ipc.send('QUIT_DECIDED')),
      ),
    [],
  );

  useEffect(() => {
    if (!leave || isUnsaved || isSaving) return;
    // Cleared before the call, so that the step runs once and the dialog closes.
    setLeave(undefined);
    leave();
  }, [leave, isUnsaved, isSaving]);

  return (
    <Dialog
      open={leave !== undefined}
      onOpenChange={(open) => !open && !isSaving && setLeave(undefined)}
      title={t('server.unsavedChangesTitle')}
      description={t('server.unsavedChangesDesc')}
      footer={
        <>
          <Button variant="quiet" disabled={isSaving} onClick={() => setLeave(undefined)}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" disabled={isSaving} onClick={session.reset}>
            {t('server.discardChanges')}
          </Button>
          <Button variant="main" loading={isSaving} onClick={() => void session.save()}>
            {t(isSaving ? 'server.saving' : 'server.saveAndProceed')}
          </Button>
        </>
      }
    />
  );
}
