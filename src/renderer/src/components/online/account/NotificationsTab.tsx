import { useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { attempt } from '../shared/attempt';

/** Which mails the user gets. What is stored cannot be read: only the switches that were moved are sent. */
export function NotificationsTab() {
  const { t } = useTranslation('common');
  const [changed, setChanged] = useState<{
    readonly notifications?: boolean;
    readonly marketing_emails?: boolean;
  }>({});
  const [isSaving, setIsSaving] = useState(false);
  const save = async () => {
    setIsSaving(true);
    const isSaved = await attempt(t('account.notifications.failedTitle'), () =>
      host().ipc.invoke(IPC_CHANNELS.CLOUD_UPDATE_USER_PREFERENCES, changed),
    );
    setIsSaving(false);
    if (isSaved)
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
            checked={changed.notifications ?? true}
            onCheckedChange={(notifications) => setChanged({ ...changed, notifications })}
          />
        </SettingRow>
        <SettingRow
          label={t('account.notifications.marketingLabel')}
          description={t('account.notifications.marketingDesc')}
        >
          <Switch
            checked={changed.marketing_emails ?? false}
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
