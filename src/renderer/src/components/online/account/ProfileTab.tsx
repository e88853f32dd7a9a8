/*
 * Edits the public name in place and opens a separate dialog for the picture. The field shows what
 * the user typed or, before that, a name derived from the account; it is compared with the saved
 * name to decide whether there is something to validate and save. After a successful save the
 * typed text is dropped, and the field follows the `user` prop again.
 */
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { CacheUser } from '#shared/types/backend-rows';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { useUnsavedChanges } from '../../../hooks/useUnsavedChanges';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Field } from '../../ui/Field';
import { Input } from '../../ui/Input';
import { Tooltip } from '../../ui/Tooltip';
import { UserAvatar } from '../shared/UserAvatar';
import { displayName } from './display-name';
import { ProfilePictureDialog } from './ProfilePictureDialog';
import { validateUsername } from './username-rules';

/** The user's public name and picture. */
export function ProfileTab({ user }: { readonly user: CacheUser }) {
  const { t } = useTranslation('common');
  // An account without a name counts as having an empty one, so that the comparison below works on
  // strings.
  const saved = user.username ?? '';
  /** Undefined until the user changes the name. */
  const [typed, setTyped] = useState<string>();
  const { isBusy: isSaving, during } = useBusy();
  const [isPictureOpen, setIsPictureOpen] = useState(false);
  // Friends cannot find an account without a name, so one is proposed.
  const name = typed ?? displayName(user) ?? '';
  // A proposed name differs from the saved one too: with no saved name and the proposal "Ann", the
  // button is enabled before the user has typed.
  const isDirty = name !== saved;
  // A mere proposal is not the user's work, so it is not reported as an unsaved change.
  useUnsavedChanges(isDirty && typed !== undefined);
  // An unchanged name is not validated, so no error greets a user who has not edited it. Several
  // faults are joined into one text in the field.
  const faults = isDirty ? validateUsername(name).map((key) => t(key)) : [];

  // The name is sent without the spaces around it, but the field keeps them until the save
  // succeeds. After a failure the typed text stays for another try.
  const save = async () => {
    const isSaved = await during(() =>
      attempt(t('account.profile.failedTitle'), () =>
        host().ipc.invoke(IPC_CHANNELS.CLOUD_UPDATE_USERNAME, { newUsername: name.trim() }),
      ),
    );
    if (!isSaved) return;
    // Undefined rather than an empty string: an empty string would count as typed and leave the
    // field blank.
    setTyped(undefined);
    toast.success(t('account.profile.updatedTitle'), { description: t('account.profile.updatedDesc') });
  };

  return (
    <div className="flex flex-col gap-5">
      <div className="flex items-center gap-4">
        <Tooltip text={t('account.profile.btnChangePictureTitle')}>
          <button
            type="button"
            aria-label={t('account.profile.btnChangePictureAria')}
            onClick={() => setIsPictureOpen(true)}
            className="group relative rounded-full"
          >
            <UserAvatar userId={user.id} size="large" className="size-16!" />
            <span className="absolute inset-0 grid place-items-center rounded-full bg-background/60 opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100">
              <Pencil className="size-5" aria-hidden />
            </span>
          </button>
        </Tooltip>
        <span className="font-medium">{t('account.profile.labelPicture')}</span>
      </div>
      {/* An empty hint reserves the space of an error, so that nothing moves while the user types. */}
      <Field label={t('account.profile.labelName')} error={faults.join(' ') || undefined} hint={'\u00a0'}>
        <Input
          name="name"
          readOnly={isSaving}
          value={name}
          onChange={(event) => setTyped(event.target.value)}
        />
      </Field>
      <span title={isDirty ? undefined : t('account.profile.reasonNoChanges')} className="self-end">
        <Button
          variant="main"
          loading={isSaving}
          disabled={!isDirty || faults.length > 0}
          onClick={() => void save()}
        >
          {t('account.profile.btnSaveChanges')}
        </Button>
      </span>
      <ProfilePictureDialog user={user} open={isPictureOpen} onOpenChange={setIsPictureOpen} />
    </div>
  );
}
