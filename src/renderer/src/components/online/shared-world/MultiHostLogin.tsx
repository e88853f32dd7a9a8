/*
 * Chooses what the sharing tab shows from the link stored on the local server and the account
 * signed in. An unlinked world gets a card for linking it, and a world linked by the current user
 * gets the status, members, backups and footer. The remaining cases ask the user to wait or to
 * sign in. Linking goes through the linking module, and this view changes once the server's stored
 * ids change.
 */
import { Link2 } from 'lucide-react';
import type { TabProps } from '../../../lib/dashboard-tabs';
import { openDialog } from '../../../lib/dialog-events';
import { useTranslation } from '../../../locales/useTranslation';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { TabPage } from '../../ui/TabPage';
import { AccountPlaceholder } from '../shared/AccountPlaceholder';
import { linkServerToCloud, useIsLinkChanging } from './linking';
import { MultiHostBackups } from './MultiHostBackups';
import { MultiHostFooter } from './MultiHostFooter';
import { MultiHostUsers } from './MultiHostUsers';
import { StatusActionPanel } from './StatusActionPanel';
import { useSharedWorld } from './useSharedWorld';

/** The dashboard tab for sharing a world: a group hosts it in turns, each member on their own computer. */
export function MultiHostLogin({ server }: TabProps) {
  const { t } = useTranslation('dashboard');
  const userId = useSupabaseCacheStore((state) => selectUser(state)?.id);
  // Read apart from the user, because an account can be known while its user is not there yet.
  const accountId = useSupabaseCacheStore((state) => selectAccount(state)?.id);
  const { supabaseUserId, supabaseLocalServerId } = server;
  // The key resets the state for another world.
  if (supabaseLocalServerId && supabaseUserId && supabaseUserId === userId)
    return <SharedServer key={supabaseLocalServerId} server={server} cloudServerId={supabaseLocalServerId} />;
  let content = <LinkCard server={server} />;
  // The account matches but its user is missing, so a placeholder is shown instead of a request to
  // sign in. If A linked the world, account A without a user gets the placeholder, and account B
  // gets the sign-in request.
  if (supabaseUserId && supabaseUserId === accountId && !userId)
    content = <AccountPlaceholder className="h-full" />;
  else if (supabaseUserId) content = <OtherAccount />;
  return (
    <TabPage title={t('multiHost.dashboardTitle')} description={t('multiHost.dashboardSubtitle')} fills>
      {content}
    </TabPage>
  );
}

interface SharedServerProps extends Pick<TabProps, 'server'> {
  readonly cloudServerId: string;
}

/**
 * A component of its own, because useSharedWorld needs a cloud id and a hook can't be called
 * conditionally.
 */
function SharedServer({ server, cloudServerId }: SharedServerProps) {
  const { t } = useTranslation('dashboard');
  // Called once here and handed down, so that all four panels work with the same state.
  const world = useSharedWorld(server, cloudServerId);
  return (
    <TabPage
      title={t('multiHost.dashboardTitle')}
      description={t('multiHost.dashboardSubtitle')}
      footer={<MultiHostFooter world={world} />}
    >
      <div className="@container flex flex-col gap-3">
        <div className="grid gap-3 @min-[656px]:grid-cols-[2fr_1fr]">
          <StatusActionPanel world={world} />
          <MultiHostUsers world={world} />
        </div>
        <MultiHostBackups world={world} />
      </div>
    </TabPage>
  );
}

function LinkCard({ server }: Pick<TabProps, 'server'>) {
  const { t } = useTranslation('dashboard');
  const isSignedIn = useSupabaseCacheStore((state) => selectUser(state) !== undefined);
  // Uses the local id, since an unlinked world has no cloud id yet.
  const isLinking = useIsLinkChanging(server.id);
  const link = async () => {
    // Signing in does not continue the linking; the user presses the button again afterwards.
    if (!isSignedIn) return openDialog('login');
    await linkServerToCloud(server.id);
  };
  return (
    <EmptyState
      className="h-full"
      title={t('multiHost.linkYourServer')}
      description={t('multiHost.linkServerDescription')}
      action={
        <Button variant="main" size="large" loading={isLinking} onClick={() => void link()}>
          <Link2 aria-hidden />
          {t(isLinking ? 'multiHost.linking' : 'multiHost.linkServerToCloud')}
        </Button>
      }
    />
  );
}

/** Shown when another account linked this world. */
function OtherAccount() {
  const { t } = useTranslation('dashboard');
  // Offers only the sign-in, and leaves the existing link untouched.
  return (
    <EmptyState
      className="h-full"
      title={t('account.dialog.signInRequiredTitle')}
      description={t('multiHost.otherAccount')}
      action={
        <Button variant="main" onClick={() => openDialog('login')}>
          {t('auth.signIn')}
        </Button>
      }
    />
  );
}
