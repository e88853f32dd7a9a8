/*
 * Renders the account control: a login button without an account, otherwise an avatar with a menu.
 * Account, user and reachability come from the cache store, and the dialogs are opened through
 * dialog events, so the component holds no state of its own. Signing out runs through useSignOut,
 * whose busy state replaces the avatar with the button's loading display.
 */
import { LogIn, LogOut, Server, User } from 'lucide-react';
import { toast } from 'sonner';
import { openDialog } from '../../../lib/dialog-events';
import { useTranslation } from '../../../locales/useTranslation';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { IconButton } from '../../ui/IconButton';
import { Menu } from '../../ui/Menu';
import { UserAvatar } from '../shared/UserAvatar';
import { displayName } from './display-name';
import { useSignOut } from './useSignOut';

/** Shows the signed-in user and opens the account dialog, or the login dialog. */
export function AccountButton() {
  const { t } = useTranslation('common');
  const account = useSupabaseCacheStore(selectAccount);
  const user = useSupabaseCacheStore(selectUser);
  // Compares with true, so a snapshot without this value counts as reachable.
  const isOutOfReach = useSupabaseCacheStore(({ snapshot }) => snapshot.isOutOfReach === true);
  // This hook has to stay above the early return for a missing account, because React needs the
  // same hooks in the same order on each render.
  const { isSigningOut, signOut } = useSignOut();
  const label = t('common.sidebar.quorlAccount');

  if (!account) {
    return (
      <IconButton label={label} tooltipSide="right" onClick={() => openDialog('login')}>
        <LogIn aria-hidden />
      </IconButton>
    );
  }
  // The toast appears only if signOut resolves with a truthy value.
  const leave = async () => {
    if (await signOut())
      toast.success(t('common.sidebar.signedOut'), { description: t('common.sidebar.signedOutDesc') });
  };
  // An account can be present without its user. The heading then falls back to the email and, if
  // that is missing too, to a general label. The avatar likewise gets the email as its name only
  // while there is no user.
  return (
    <Menu
      side="right"
      entries={[
        { kind: 'heading', id: 'account', label },
        {
          kind: 'heading',
          id: 'name',
          label: (user ? displayName(user) : account.email) ?? t('common.sidebar.account'),
        },
        ...(isOutOfReach
          ? [{ kind: 'heading', id: 'reach', label: t('common.offline.silentTitle') } as const]
          : []),
        {
          kind: 'action',
          id: 'profile',
          label: t('common.sidebar.profile'),
          icon: <User aria-hidden />,
          onSelect: () => openDialog('my-account:profile'),
        },
        {
          kind: 'action',
          id: 'servers',
          label: t('common.sidebar.servers'),
          icon: <Server aria-hidden />,
          onSelect: () => openDialog('my-account:servers'),
        },
        { kind: 'separator', id: 'end' },
        {
          kind: 'action',
          id: 'sign-out',
          label: t('common.sidebar.signOut'),
          icon: <LogOut aria-hidden />,
          danger: true,
          // `void` discards the promise, since the menu does not wait for the sign-out.
          onSelect: () => void leave(),
        },
      ]}
    >
      <IconButton label={label} tooltipSide="right" loading={isSigningOut}>
        {!isSigningOut && (
          <UserAvatar userId={account.id} username={user ? undefined : account.email} size="small" />
        )}
      </IconButton>
    </Menu>
  );
}
