/*
 * Lets a user switch the two automatic uploads of a shared world on or off and sends both values
 * to the host in one request. The saved values come from the row in the props, and local state
 * holds just the switches the user has touched, so a switch shows the change if there is one and
 * the saved value otherwise. Saving does not alter the row here. The dialog counts as unsaved
 * until a row arrives whose values equal the edited ones, and then the local changes are dropped.
 */
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { MultihostServerRow } from '#shared/types/backend-rows';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly cloudServerId: string;
  readonly localServerId: string;
  /**
   * Without a row, both settings are shown as on.
   */
  readonly multihostServerRow: MultihostServerRow | undefined;
}

/**
 * Both fields are optional, so an empty object can stand for no changes.
 */
type UploadSettings = Pick<MultihostServerRow, 'auto_upload_while_hosting' | 'auto_upload_on_stop'>;

/** When the world is uploaded automatically. The settings apply to all members. */
export function MultiHostSettingsDialog(props: Props) {
  const { open, onOpenChange, cloudServerId, localServerId, multihostServerRow: row } = props;
  const { t } = useTranslation('dashboard');
  /** Only the user's changes. All other settings show what is saved, also by other members. */
  const [changes, setChanges] = useState<UploadSettings>({});
  const { isBusy: isSaving, during } = useBusy();
  // Closing the dialog does not clear the changes, so they are dropped on the next opening.
  useOnOpen(open, () => setChanges({}));

  // Settings that were never stored count as on.
  const saved = {
    auto_upload_while_hosting: row?.auto_upload_while_hosting !== false,
    auto_upload_on_stop: row?.auto_upload_on_stop !== false,
  };
  // An explicit false must win over a saved true, which is why this uses ?? and not ||. With a
  // saved true and a change to false, the result is false.
  const edited = {
    auto_upload_while_hosting: changes.auto_upload_while_hosting ?? saved.auto_upload_while_hosting,
    auto_upload_on_stop: changes.auto_upload_on_stop ?? saved.auto_upload_on_stop,
  };
  // Compares values and does not look at which switches were touched. Switching a saved true off
  // and on again leaves true in the changes, which equals the saved value, so nothing is unsaved.
  const isChanged =
    edited.auto_upload_while_hosting !== saved.auto_upload_while_hosting ||
    edited.auto_upload_on_stop !== saved.auto_upload_on_stop;
  // Forgets a saved or reverted change, so that the setting shows later changes by other members.
  if (!isChanged && Object.keys(changes).length > 0) setChanges({});

  // Sends both settings, also the untouched one, with the value that was last seen in the row. The
  // dialog stays open afterwards.
  const save = async () => {
    const isSaved = await during(() =>
      attempt(t('multiHost.settings.failedToSave'), () =>
        host().ipc.invoke(IPC_CHANNELS.UPDATE_MULTIHOST_AUTO_UPLOAD_SETTINGS, {
          cloudServerId,
          localServerId,
          ...edited,
        }),
      ),
    );
    // After a failure the changes are kept, so the user can try again or discard them.
    if (!isSaved) return;
    toast.success(t('multiHost.settings.settingsSavedTitle'), {
      description: t('multiHost.settings.settingsSavedDesc'),
    });
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="medium"
      title={t('multiHost.settings.title')}
      description={t('multiHost.settings.description')}
      footerNote={
        isChanged && (
          <p className="flex items-center gap-2 text-xs text-starting">
            <TriangleAlert aria-hidden className="size-4 shrink-0" />
            {t('multiHost.settings.unsavedChanges')}
          </p>
        )
      }
      footer={
        <>
          <Button variant="quiet" disabled={!isChanged || isSaving} onClick={() => setChanges({})}>
            {t('multiHost.settings.discardChanges')}
          </Button>
          <Button variant="main" disabled={!isChanged} loading={isSaving} onClick={() => void save()}>
            {t(isSaving ? 'multiHost.settings.saving' : 'multiHost.settings.saveSettings')}
          </Button>
        </>
      }
    >
      <div className="rounded-xl border border-line-strong">
        <SettingRow
          label={t('multiHost.settings.autoUploadWhileHostingTitle')}
          description={t('multiHost.settings.autoUploadWhileHostingDesc')}
        >
          <Switch
            checked={edited.auto_upload_while_hosting}
            disabled={isSaving}
            onCheckedChange={(next) => setChanges({ ...changes, auto_upload_while_hosting: next })}
          />
        </SettingRow>
        <SettingRow
          label={t('multiHost.settings.autoUploadOnStopTitle')}
          description={t('multiHost.settings.autoUploadOnStopDesc')}
        >
          <Switch
            checked={edited.auto_upload_on_stop}
            disabled={isSaving}
            onCheckedChange={(next) => setChanges({ ...changes, auto_upload_on_stop: next })}
          />
        </SettingRow>
      </div>
    </Dialog>
  );
}
