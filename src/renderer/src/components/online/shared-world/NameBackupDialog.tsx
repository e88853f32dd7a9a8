/*
 * Asks for a name and then creates a backup entry from the given choice. The busy state belongs to
 * the caller, so a creation that is still running is recognised when the dialog is opened again.
 * The button and the Enter key both lead to the same function, which allows one creation at a
 * time.
 */
import { type FormEvent, useState } from 'react';
import type { useDialogWork } from '../../../hooks/useDialogWork';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Field } from '../../ui/Field';
import { Input } from '../../ui/Input';
import {
  createBackupEntry,
  DEFAULT_ENTRY_NAME,
  type EntryChoice,
  type SharedServerIds,
} from './backup-entries';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly serverIds: SharedServerIds;
  /** What the backup will contain. */
  readonly choice: EntryChoice;
  /** Continues when the dialog is closed. */
  readonly creation: ReturnType<typeof useDialogWork>;
}

export function NameBackupDialog({ open, onOpenChange, serverIds, choice, creation }: Props) {
  const { t } = useTranslation('dashboard');
  const [name, setName] = useState(DEFAULT_ENTRY_NAME);
  const { isBusy: isCreating, during, close } = creation;
  // Every opening starts with the default name. This does not affect a running creation, which
  // already received its name.
  useOnOpen(open, () => setName(DEFAULT_ENTRY_NAME));
  const create = async () => {
    // The loading button alone is not enough: Enter in the read-only field still submits the form
    // and would create a second entry.
    if (isCreating) return;
    const isMade = await during(() => createBackupEntry(serverIds, name, choice));
    // If the creation did not succeed, the dialog is not closed and the typed name is kept for
    // another try.
    if (isMade) close();
  };
  const submit = (event: FormEvent) => {
    // Stops the browser from submitting the form itself, which would reload the page.
    event.preventDefault();
    void create();
  };
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('multiHost.backups.createModalTitle')}
      description={t('multiHost.backups.createModalDesc')}
      footer={
        <>
          <Button variant="quiet" disabled={isCreating} onClick={() => onOpenChange(false)}>
            {t('multiHost.backups.cancel')}
          </Button>
          <Button variant="main" loading={isCreating} onClick={() => void create()}>
            {t(isCreating ? 'multiHost.backups.creating' : 'multiHost.backups.createEntry')}
          </Button>
        </>
      }
    >
      <form onSubmit={submit}>
        <Field label={t('multiHost.backups.backupNameLabel')}>
          <Input
            value={name}
            readOnly={isCreating}
            placeholder={t('multiHost.backups.backupNamePlaceholder')}
            onFocus={(event) => event.target.select()}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
      </form>
    </Dialog>
  );
}
