/*
 * Lets the user pick the parent folder for a new server and reports it only after the host has
 * accepted it. The folder itself belongs to the parent component, and this one keeps just the
 * refusal and the question about future servers. Picking a different folder raises that question,
 * and a yes stores the folder as the default.
 */
import { FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { useBusy } from '../../../../hooks/useBusy';
import { failureText, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { setDefaultServerDirectory } from '../../../../lib/preference-setters';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Field } from '../../../ui/Field';
import { Input } from '../../../ui/Input';
import { checkServerFolder } from './place-server';

interface Props {
  readonly serverType: string;
  /**
   * Empty when no folder is known yet.
   */
  readonly folder: string;
  /**
   * Receives only a folder that passed the check.
   */
  readonly onFolderChange: (folder: string) => void;
}

/** The folder in which the new server's folder is created. */
export function SaveLocation({ serverType, folder, onFolderChange }: Props) {
  const { t } = useTranslation('setup');
  const { isBusy: isPicking, during } = useBusy();
  // The reason why the last picked folder was refused. Closing the dialog without a choice leaves
  // it in place.
  const [refusal, setRefusal] = useState<string>();
  /** Whether to ask if the folder should also be used for future servers. */
  const [asksToRemember, setAsksToRemember] = useState(false);

  const pick = async () => {
    if (isPicking) return;
    await during(async () => {
      // An empty folder becomes undefined, so the dialog gets no starting folder.
      const picked = await host().pickDirectory({ directory: folder || undefined });
      if (!picked) return;
      // Turns a rejection into its text and success into undefined, so that a refused folder is
      // shown below the field and does not count as a failed pick.
      const problem = await checkServerFolder(picked, serverType).then(() => undefined, failureText);
      // Comes before the return, so that an accepted folder also clears an earlier refusal.
      setRefusal(problem);
      if (problem) return;
      onFolderChange(picked);
      // Here "folder" is still the value from before the pick, so picking the same folder again
      // asks nothing.
      setAsksToRemember(picked !== folder);
    }, t('setup.performance.failedToSelectDirectory'));
  };

  const remember = async () => {
    // Hides the question before saving, so it cannot be answered twice.
    setAsksToRemember(false);
    try {
      await setDefaultServerDirectory(folder);
      toast.success(t('setup.performance.locationSaved'), {
        description: t('setup.performance.locationSavedDesc'),
      });
    } catch (error) {
      toastFailure(t('setup.performance.failedToSaveLocation'), error);
    }
  };

  // A refusal takes the place of the question, even if an earlier pick had raised it.
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <div className="flex items-end gap-2">
        <Field label={t('setup.performance.saveLocation')} className="min-w-0 flex-1">
          <Input
            mono
            readOnly
            icon={<FolderOpen aria-hidden />}
            value={folder}
            title={folder}
            placeholder={t('setup.performance.selectDirectory')}
          />
        </Field>
        <Button loading={isPicking} onClick={() => void pick()}>
          {t('setup.performance.change')}
        </Button>
      </div>
      {refusal ? (
        <p role="alert" className="text-xs text-danger">
          {refusal}
        </p>
      ) : (
        asksToRemember && (
          <div className="flex items-center gap-1 text-xs text-muted">
            <span className="min-w-0 flex-1">{t('setup.performance.locationFuture')}</span>
            <Button size="small" variant="quiet" className="text-accent!" onClick={() => void remember()}>
              {t('setup.performance.locationYes')}
            </Button>
            <Button size="small" variant="quiet" className="-mr-2.5" onClick={() => setAsksToRemember(false)}>
              {t('setup.performance.locationJustThis')}
            </Button>
          </div>
        )
      )}
    </div>
  );
}
