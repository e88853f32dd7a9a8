/*
 * Loads two e-mail switches of one user, lets them be edited and sends back what was changed.
 * `NotificationsTab` owns the stored values and shows a loading, a failed or a loaded state;
 * `SettingsForm` lays the unsaved edits over those values. After a successful save the form hands
 * the merged settings up, so they become the new stored state without another read.
 */
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { LoadingState } from '../../ui/LoadingState';
import { OfflineState } from '../../ui/OfflineState';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';

/**
 * The keys are also the column names in the query and the fields of the update request, so they
 * cannot be renamed here alone.
 */
interface NotificationSettings {
  readonly notifications: boolean;
  readonly marketing_emails: boolean;
}

/** The settings stored in the backend. Users can read only their own row. */
async function readSettings(userId: string): Promise<NotificationSettings | undefined> {
  const answer = await host().supabase.fetchWithCache({
    query: {
      table: 'users_private',
      select: ['id', 'notifications', 'marketing_emails'],
      filters: [{ column: 'id', operator: 'eq', value: userId }],
    },
  });
  // A failed answer and an answer without a row both end as undefined, which the caller shows as a
  // failure.
  const [row] = answer.success ? answer.data.fetchedEntries : [];
  return (
    row && { notifications: row.notifications === true, marketing_emails: row.marketing_emails === true }
  );
}

/** The user's e-mail notifications. */
export function NotificationsTab({ userId }: { readonly userId: string }) {
  // Undefined means loading, so setting it back to undefined is all that a retry needs: the effect
  // below depends on it and reads again.
  const [stored, setStored] = useState<NotificationSettings | 'failed'>();
  useEffect(() => {
    if (stored) return undefined;
    // Cleared by the cleanup, so an answer for a previous user or after unmounting is dropped.
    let isWanted = true;
    const take = (settings?: NotificationSettings) => isWanted && setStored(settings ?? 'failed');
    // The second handler calls `take` without settings, which gives a rejected read the same
    // 'failed' state as a missing row.
    readSettings(userId).then(take, () => take());
    return () => {
      isWanted = false;
    };
  }, [userId, stored]);

  if (!stored) return <LoadingState />;
  if (stored === 'failed') return <OfflineState onRetry={() => setStored(undefined)} />;
  return <SettingsForm stored={stored} onSaved={setStored} />;
}

interface FormProps {
  readonly stored: NotificationSettings;
  readonly onSaved: (settings: NotificationSettings) => void;
}

function SettingsForm({ stored, onSaved }: FormProps) {
  const { t } = useTranslation('common');
  /** Only changed settings are sent, because the others may have been changed on another computer. */
  const [changed, setChanged] = useState<Partial<NotificationSettings>>({});
  // Edits win over stored values: with notifications on and marketing off in `stored`, and `{
  // marketing_emails: true }` in `changed`, both switches show on. A switch that is flipped and
  // flipped back stays in `changed` and can still be saved.
  const settings = { ...stored, ...changed };
  const { isBusy: isSaving, during } = useBusy();
  const save = async () => {
    const isSaved = await during(() =>
      attempt(t('account.notifications.failedTitle'), () =>
        host().ipc.invoke(IPC_CHANNELS.CLOUD_UPDATE_USER_PREFERENCES, changed),
      ),
    );
    if (!isSaved) return;
    // `settings` and `changed` belong to the render in which the user clicked, so the parent
    // receives what was sent and no later edits. Each flip creates a new object, which is how the
    // comparison below notices an edit made meanwhile.
    onSaved(settings);
    // Changes made during the request stay unsaved.
    setChanged((now) => (now === changed ? {} : now));
    toast.success(t('account.notifications.savedTitle'), {
      description: t('account.notifications.savedDesc'),
    });
  };
  return (
    <div className="flex flex-col gap-4">
      <header>
        <h3 className="font-semibold">{t('account.notifications.title')}</h3>
        <p className="text-muted">{t('account.notifications.description')}</p>
      </header>
      <div className="rounded-xl border border-line-strong">
        <SettingRow
          label={t('account.notifications.emailLabel')}
          description={t('account.notifications.emailDesc')}
        >
          <Switch
            checked={settings.notifications}
            onCheckedChange={(notifications) => setChanged({ ...changed, notifications })}
          />
        </SettingRow>
        <SettingRow
          label={t('account.notifications.marketingLabel')}
          description={t('account.notifications.marketingDesc')}
        >
          <Switch
            checked={settings.marketing_emails}
            onCheckedChange={(marketing_emails) => setChanged({ ...changed, marketing_emails })}
          />
        </SettingRow>
      </div>
      <Button
        variant="main"
        className="self-end"
        loading={isSaving}
        disabled={Object.keys(changed).length === 0}
        onClick={() => void save()}
      >
        {t('account.notifications.save')}
      </Button>
    </div>
  );
}
