/*
 * Lets the user pick a folder, has the host validate it and writes it to the settings draft only
 * if it passes. The text field is read-only, so the picker is the one way to change the value
 * here.
 */
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Input } from '../../ui/Input';
import { SettingRow } from '../../ui/SettingRow';
import { withoutColon } from './SettingsGroup';
import type { SettingsDraft } from './settings-draft';

/** The folder for new servers. An unsuitable folder is refused as soon as the user picks it. */
export function DirectoryRow({ draft }: { readonly draft: SettingsDraft }) {
  const { t } = useTranslation('settings');
  const [isPicking, setIsPicking] = useState(false);
  const folder = draft.values.defaultServerDirectory ?? '';

  const pick = async () => {
    // Keeps a second picker from opening while the first is still waiting for an answer.
    if (isPicking) return;
    setIsPicking(true);
    try {
      // Starts at the current folder; with none set, undefined is passed instead of an empty path.
      const picked = await host().pickDirectory({ directory: folder || undefined });
      // Without a picked folder the draft stays as it is and no message appears, but the finally
      // block still releases the button.
      if (!picked) return;
      const validation = await host().ipc.invoke(IPC_CHANNELS.VALIDATE_SERVER_DIRECTORY_PATH, picked);
      // Attaches the failure to an Error, so that a refused folder and a call that breaks reach
      // the same catch and the same toast.
      if (!validation.ok) throw Object.assign(new Error(validation.label), { failure: validation.failure });
      draft.edit({ defaultServerDirectory: picked });
    } catch (error) {
      toastFailure(t('defaultDirectories.title'), error);
    } finally {
      setIsPicking(false);
    }
  };

  return (
    <SettingRow
      label={withoutColon(t('defaultDirectories.serversDirectory'))}
      changed={draft.isChanged('defaultServerDirectory')}
    >
      <div className="flex min-w-0 flex-1 justify-end gap-2">
        <Input
          mono
          readOnly
          value={folder}
          title={folder}
          placeholder={t('defaultDirectories.selectDirectory')}
          className="min-w-0 max-w-60 flex-1"
        />
        <Button loading={isPicking} disabled={draft.isSaving} onClick={() => void pick()}>
          <Pencil aria-hidden />
          {t('defaultDirectories.change')}
        </Button>
      </div>
    </SettingRow>
  );
}
