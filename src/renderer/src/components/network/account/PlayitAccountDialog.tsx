/*
 * Coordinates three dialogs: the account's details, the prompt for linking and the notice about
 * too many agents. The caller owns whether the first two are shown, while the third is controlled
 * here, because it follows from an answer to the prompt. Control passes from the details to the
 * prompt, and from there to the notice if the account has no room left.
 */
import { ChevronRight, ExternalLink } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { AgentLimitDialog } from './AgentLimitDialog';
import { LinkPrompt } from './LinkPrompt';
import { openPlayitPage } from './playit-pages';

interface Props {
  /**
   * Opens the details for linked accounts too. The texts inside depend on `isGuest`.
   */
  readonly showGuestAccountInfo: boolean;
  readonly setShowGuestAccountInfo: (isShown: boolean) => void;
  readonly showLoginPrompt: boolean;
  readonly setShowLoginPrompt: (isShown: boolean) => void;
}

/** The current account at the tunnel service, and ways to link another one. */
export function PlayitAccountDialog(props: Props) {
  const { showGuestAccountInfo, setShowGuestAccountInfo, showLoginPrompt, setShowLoginPrompt } = props;
  const { t } = useTranslation('dashboard');
  // Every status other than 'guest' gets the wording for a linked account.
  const isGuest = useTunnelsStore(({ meta }) => meta.accountStatus === 'guest');
  /** Refers to the key of an agent that exceeds the account's limit. The key itself stays in the host. */
  const [pendingAgentSecretKey, setPendingAgentSecretKey] = useState<string>();
  // Kept apart from the key, which may be undefined although the limit is reached. The notice then
  // still opens, with its link button disabled.
  const [isOverLimit, setIsOverLimit] = useState(false);
  const close = () => setShowGuestAccountInfo(false);

  return (
    <>
      <Dialog
        open={showGuestAccountInfo}
        onOpenChange={setShowGuestAccountInfo}
        title={t(isGuest ? 'tunnels.playitAccount.accessTitle' : 'tunnels.playitAccount.linkedTitle')}
        description={t(isGuest ? 'tunnels.playitAccount.guestDesc' : 'tunnels.playitAccount.linkedDesc')}
        footer={
          <>
            <Button variant="quiet" onClick={close}>
              {t(isGuest ? 'common.cancel' : 'common.close')}
            </Button>
            <Button
              variant="main"
              onClick={() => {
                // Guests are sent to the login page, others straight to their account.
                openPlayitPage(isGuest ? 'login' : 'account');
                close();
              }}
            >
              {t('tunnels.playitAccount.goToPlayit')}
              <ExternalLink aria-hidden />
            </Button>
          </>
        }
      >
        {isGuest && (
          <ol className="list-decimal pb-3 pl-5">
            <li>{t('tunnels.playitAccount.guestStep1')}</li>
            <li>{t('tunnels.playitAccount.guestStep2')}</li>
          </ol>
        )}
        <button
          type="button"
          aria-label={t('tunnels.playitAccount.linkExistingAria')}
          onClick={() => {
            // Closes the details first, so the prompt doesn't open on top of them.
            close();
            setShowLoginPrompt(true);
          }}
          className="inline-flex items-center gap-1 rounded-sm text-accent hover:underline"
        >
          {t(isGuest ? 'tunnels.playitAccount.linkExisting' : 'tunnels.playitAccount.linkDifferent')}
          <ChevronRight className="size-4" aria-hidden />
        </button>
      </Dialog>
      <LinkPrompt
        open={showLoginPrompt}
        onClose={() => setShowLoginPrompt(false)}
        onOverLimit={(agentSecretKey) => {
          // The prompt may report this after it was closed, when the user could have opened the
          // details again.
          close();
          // Set together with the flag, so the notice opens with the key reference of this attempt
          // and not an earlier one.
          setPendingAgentSecretKey(agentSecretKey);
          setIsOverLimit(true);
        }}
      />
      <AgentLimitDialog
        open={isOverLimit}
        onClose={() => setIsOverLimit(false)}
        agentSecretKey={pendingAgentSecretKey}
      />
    </>
  );
}
