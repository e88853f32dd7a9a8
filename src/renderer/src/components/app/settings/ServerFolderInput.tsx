/*
 * Edits the folder path as text and saves it straight to the preferences, without the settings
 * draft. While nothing has been typed the field follows the stored value, and after a successful
 * save it goes back to doing so.
 */
import { type KeyboardEvent, useState } from 'react';
import { setDefaultServerDirectory } from '../../../lib/preference-setters';
import { useTranslation } from '../../../locales/useTranslation';
import { useUserPreferencesSelector } from '../../../stores/useUserPreferencesGlobalStore';
import { Button } from '../../ui/Button';
import { Input } from '../../ui/Input';

interface Props {
  /** Waits for a change and tells the user when it was refused. */
  readonly save: (saving: Promise<void>) => Promise<boolean>;
}

/** The folder for new servers as a path to write. Enter saves it. */
export function ServerFolderInput({ save }: Props) {
  const { t } = useTranslation('common');
  const saved = useUserPreferencesSelector((preferences) => preferences.defaultServerDirectory ?? '');
  // Undefined means untouched. An empty string is a real edit, so the user can clear the field
  // without the saved path jumping back.
  const [draft, setDraft] = useState<string>();
  const [isSaving, setIsSaving] = useState(false);
  // Blank text and a path that differs only in outer spaces do not count: with /srv saved, " /srv
  // " offers no save button.
  const isChanged = draft !== undefined && draft.trim() !== '' && draft.trim() !== saved;

  const submit = async () => {
    // Enter reaches this even while the button is hidden or loading, so the check cannot be left
    // to the button.
    if (!isChanged || isSaving) return;
    setIsSaving(true);
    // A refused path stays in the field for the user to correct.
    if (await save(setDefaultServerDirectory(draft.trim()))) setDraft(undefined);
    setIsSaving(false);
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter') void submit();
  };

  return (
    <Input
      mono
      value={draft ?? saved}
      title={draft ?? saved}
      readOnly={isSaving}
      onChange={(event) => setDraft(event.target.value)}
      onKeyDown={onKeyDown}
      end={
        isChanged && (
          <Button
            variant="soft"
            size="small"
            loading={isSaving}
            onClick={() => void submit()}
            className="-mr-2"
          >
            {t('common.save')}
          </Button>
        )
      }
    />
  );
}
