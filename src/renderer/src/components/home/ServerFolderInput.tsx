/*
 * Edits one saved preference through a draft laid over the stored value. While the draft is
 * undefined the field shows the store's value, and typing creates a draft that hides it. Saving or
 * Escape drops the draft, so the field follows the store again.
 */
import { type KeyboardEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from 'sonner';
import { setDefaultServerDirectory } from '../../lib/preferenceSetters';
import { useUserPreferencesSelector } from '../global-stores/useUserPreferencesGlobalStore';
import { Button } from '../ui/Button';
import { Input } from '../ui/Input';

/** The folder for new servers as a path to write. Enter saves it, Escape brings the saved one back. */
export function ServerFolderInput() {
  const { t } = useTranslation('common');
  const saved = useUserPreferencesSelector((preferences) => preferences.defaultServerDirectory ?? '');
  // An emptied field is '' and not undefined, so it stays empty instead of jumping back to the
  // saved path.
  const [draft, setDraft] = useState<string>();
  const [isSaving, setIsSaving] = useState(false);
  // With "/srv" saved, " /srv " does not count as changed, and a blank draft can't be saved.
  const isChanged = draft !== undefined && draft.trim() !== '' && draft.trim() !== saved;

  const save = async () => {
    // Enter reaches this without the button, so both conditions are checked here again.
    if (!isChanged || isSaving) return;
    setIsSaving(true);
    try {
      await setDefaultServerDirectory(draft.trim());
      setDraft(undefined);
    } catch (error) {
      toast.error(t('common.failedToSaveSettings'), {
        description: error instanceof Error ? error.message : String(error),
      });
    }
    // Reached after a failure too, which keeps the draft for another try.
    setIsSaving(false);
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter') void save();
    if (event.key === 'Escape') setDraft(undefined);
  };

  return (
    <Input
      mono
      className="max-w-72"
      value={draft ?? saved}
      title={draft ?? saved}
      onChange={(event) => setDraft(event.target.value)}
      onKeyDown={onKeyDown}
      end={
        isChanged && (
          <Button
            variant="soft"
            size="small"
            loading={isSaving}
            onClick={() => void save()}
            className="-mr-2"
          >
            {t('common.save')}
          </Button>
        )
      }
    />
  );
}
