/*
 * Shows the account dialog with its tabs, the name of the signed-in user and a button to sign out.
 * The store gives an account and a user, which can be present apart: without an account the dialog
 * asks its parent to close it and renders nothing, and with an account but no user it shows a
 * placeholder instead of the tabs. Signing out does not close the dialog directly; it closes once
 * the account is gone from the store.
 */
import { Bell, LogOut, Server, User } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { CacheUser } from '#shared/types/backend-rows';
import type { AccountTab } from '../../../lib/dialog-events';
import { useTranslation } from '../../../locales/useTranslation';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Tabs } from '../../ui/Tabs';
import { AccountPlaceholder } from '../shared/AccountPlaceholder';
import { displayName } from './display-name';
import { NotificationsTab } from './NotificationsTab';
import { ProfileTab } from './ProfileTab';
import { ServersTab } from './ServersTab';
import { useSignOut } from './useSignOut';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  /** The tab that is open at first. */
  readonly tab?: AccountTab;
}

export function UserAccountDialog({ open, onOpenChange, tab }: Props) {
  const { t } = useTranslation('common');
  const account = useSupabaseCacheStore(selectAccount);
  const user = useSupabaseCacheStore(selectUser);
  const { isSigningOut, signOut } = useSignOut();
  // Without an account, there are no settings.
  useEffect(() => {
    if (open && !account) onOpenChange(false);
  }, [open, account, onOpenChange]);
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // in every render.
  if (!account) return null;
  // `displayName` can give undefined for a user, and then the default name is shown. The e-mail
  // address of the account is used only while there is no user.
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('account.dialog.title')}
      description={t('account.dialog.description')}
      height={460}
      footerNote={
        <p className="truncate text-muted">
          {t('account.dialog.loggedInAs')}
          <strong className="font-medium text-text">
            {(user ? displayName(user) : account.email) ?? t('account.profile.defaultUserName')}
          </strong>
        </p>
      }
      footer={
        <Button variant="quietDanger" loading={isSigningOut} onClick={() => void signOut()}>
          <LogOut aria-hidden />
          {t('account.dialog.signOut')}
        </Button>
      }
    >
      {user ? <AccountTabs user={user} firstTab={tab} /> : <AccountPlaceholder />}
    </Dialog>
  );
}

interface TabsProps {
  readonly user: CacheUser;
  readonly firstTab?: AccountTab;
}

/**
 * `firstTab` is only the starting value of the state, so a new value does not move mounted tabs.
 * The profile tab is keyed by user id, so another user does not inherit its state.
 */
function AccountTabs({ user, firstTab = 'profile' }: TabsProps) {
  const { t } = useTranslation('common');
  const [tab, setTab] = useState(firstTab);
  return (
    <Tabs
      label={t('account.dialog.title')}
      value={tab}
      onValueChange={setTab}
      tabs={[
        { id: 'profile', label: t('account.dialog.tabProfile'), icon: <User aria-hidden /> },
        { id: 'notifications', label: t('common.notifications'), icon: <Bell aria-hidden /> },
        { id: 'servers', label: t('account.dialog.tabServers'), icon: <Server aria-hidden /> },
      ]}
    >
      {tab === 'profile' && <ProfileTab key={user.id} user={user} />}
      {tab === 'notifications' && <NotificationsTab userId={user.id} />}
      {tab === 'servers' && <ServersTab />}
    </Tabs>
  );
}
