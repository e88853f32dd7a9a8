/*
 * Renders the dialog that accompanies a launch of the game up to its end, crash or refusal. The
 * state lives in `useClientLaunch`, and the buttons change it through `launch`, `cancelLaunch` and
 * `closeLaunch`; only the busy state of a retry belongs to the component. At each render `view`
 * picks texts and buttons, looking at the refusal first and the phase second, and the JSX at the
 * end lays them out.
 */
import type { ReactNode } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { useBusy } from '../../hooks/useBusy';
import { failureText } from '../../lib/failure-text';
import { useTranslation } from '../../locales/useTranslation';
import { useServerListStore } from '../../stores/useServerListStore';
import { useServerStatusStore } from '../../stores/useServerStatusStore';
import { selectAccount, useSupabaseCacheStore } from '../../stores/useSupabaseCacheStore';
import { Button } from '../ui/Button';
import { Dialog } from '../ui/Dialog';
import { Progress } from '../ui/Progress';
import { AddToWhitelistButton } from './AddToWhitelistButton';
import { cancelLaunch, closeLaunch, launch, useClientLaunch } from './client-launch';
import { currentOptions } from './current-options';
import { LaunchLog } from './LaunchLog';
import { isOwnServer, serverOf } from './own-refusal';
import { RequestWhitelistButton } from './RequestWhitelistButton';

/** A constant height, whatever the log contains. */
const HEIGHT = 420;

/** The texts of each phase of the launch; undefined once it is over. */
const UNDER_WAY = {
  preparing: 'clientLaunch.syncingModsDesc',
  fetching: 'joining.fetching',
  running: 'clientLaunch.runningDesc',
  ended: undefined,
  crashed: undefined,
  refused: undefined,
} as const;

/**
 * What differs between the states of the dialog. Without a `footer` no buttons are passed on, and
 * without `isShort` the dialog has its full height and the log.
 */
interface View {
  readonly title: string;
  readonly description?: string;
  readonly footer?: ReactNode;
  /** Hides the log when the message alone is clear. */
  readonly isShort?: boolean;
}

/** Shows the progress from the click on Join until the game runs, and the reason of a failure. */
export function ClientLaunchDialog() {
  const { t } = useTranslation(['common', 'dashboard']);
  // Leaves out the log lines and compares the remaining fields one by one, so that a new line
  // alone does not render the whole dialog again.
  const { isOpen, phase, refusal, options, pack, isCancelling } = useClientLaunch(
    useShallow(({ lines: _, ...rest }) => rest),
  );
  const userId = useSupabaseCacheStore((state) => selectAccount(state)?.id);
  const rows = useSupabaseCacheStore(({ snapshot }) => snapshot.servers);
  const servers = useServerListStore((state) => state.servers);
  // Also tells whether the launch is still going on: a phase without a text is over, and only then
  // can the dialog be closed.
  const underWay = UNDER_WAY[phase];

  const { isBusy, during } = useBusy();
  // Options may be outdated by the time of a retry, so they are determined anew from the earlier
  // ones. If that yields nothing, no launch starts.
  const tryAgain = async (before: ClientLaunchOptions) => {
    const current = await during(() => currentOptions(before));
    if (current) await launch(current);
  };

  const close = <Button onClick={closeLaunch}>{t('common.close')}</Button>;
  // The retry button needs the options of the failed launch; without them only closing is offered.
  const closeOrRetry = (
    <>
      {close}
      {options && (
        <Button variant="main" loading={isBusy} onClick={() => void tryAgain(options)}>
          {t('errorPanel.tryAgain')}
        </Button>
      )}
    </>
  );

  // The order of the checks matters. The two special refusals come before the general one, which
  // would otherwise catch them, and the phase decides only when there is no refusal.
  const view = (): View => {
    // Trying again would not lift a ban, so closing is the only button.
    if (refusal && 'banned' in refusal) {
      const [title, description] = [t('serverControl.accessDenied'), t('serverControl.banned')];
      return { title, description, footer: close, isShort: true };
    }
    if (refusal && 'notWhitelisted' in refusal) {
      const title = t('serverControl.notWhitelisted');
      // Undefined if the refusing server has no counterpart in the local list, in which case its
      // whitelist cannot be changed from here.
      const localServer = serverOf(refusal.serverId, servers);
      // A member who currently hosts another member's world can change its whitelist too.
      const isHost =
        localServer && useServerStatusStore.getState().statuses.get(localServer.id)?.status === 'online';
      if (isHost || isOwnServer(refusal.serverId, { userId, rows, servers })) {
        // The button below needs a local server id for the command and the options for the launch
        // that follows. If either is missing, the owner gets only an explanation.
        if (!localServer || !options)
          return { title, description: t('joining.ownWhitelist'), footer: close, isShort: true };
        return {
          title,
          description: t('joining.ownWhitelistHere'),
          footer: (
            <>
              {close}
              <AddToWhitelistButton
                serverId={localServer.id}
                player={refusal.minecraftUsername}
                options={options}
              />
            </>
          ),
          isShort: true,
        };
      }
      // Everybody else can only ask for access, so the request button takes the place of the one
      // that edits the whitelist.
      return {
        title,
        description: t('externalServerDetail.notWhitelistedPrompt'),
        footer: (
          <>
            <Button onClick={closeLaunch}>{t('common.cancel')}</Button>
            <RequestWhitelistButton player={refusal} owner={options?.serverOwnerUsername} />
          </>
        ),
        isShort: true,
      };
    }
    // Any other refusal is explained by its own text. The log stays visible, since the view is not
    // short, and a retry is offered.
    if (refusal) {
      const description = failureText(refusal);
      return { title: t('serverControl.launchFailed'), description, footer: closeOrRetry };
    }
    if (phase === 'crashed') {
      return { title: t('joining.crashed'), description: t('joining.crashedDesc'), footer: closeOrRetry };
    }
    const title = t('clientLaunch.launchingClient');
    // Has no footer, since a game that has exited normally leaves nothing to cancel or repeat.
    if (phase === 'ended') return { title, description: t('clientLaunch.minecraftExited') };
    // While files of a pack are being fetched, the title names the pack, whatever the phase text
    // says.
    return {
      title: pack ? t('clientLaunch.downloadingModpack', { name: pack.name }) : title,
      description: underWay && t(underWay),
      footer: (
        <Button loading={isCancelling} onClick={() => void cancelLaunch()}>
          {t('common.cancel')}
        </Button>
      ),
    };
  };

  const { title, description, footer, isShort } = view();
  // Requests to close are ignored while the launch is under way, which leaves the cancel button as
  // the way out. The bar is full once the game runs; before that it follows the pack, so 30 of 120
  // files give 25. Without a pack its value is undefined, as there is nothing to measure.
  return (
    <Dialog
      open={isOpen}
      onOpenChange={() => !underWay && closeLaunch()}
      isPersistent={underWay !== undefined}
      width={isShort ? 'small' : 'medium'}
      height={isShort ? undefined : HEIGHT}
      title={title}
      description={
        <span aria-live="polite" className="whitespace-pre-line">
          {description}
        </span>
      }
      footer={footer}
      footerNote={
        pack && (
          <span className="text-muted">
            {t('clientLaunch.filesProgress', { done: pack.done, total: pack.total })}
          </span>
        )
      }
      fills
    >
      {!isShort && (
        <div className="flex min-h-0 flex-1 flex-col gap-3 pb-4">
          {underWay && (
            <Progress
              label={title}
              value={phase === 'running' ? 100 : pack && (100 * pack.done) / pack.total}
              className="shrink-0"
            />
          )}
          <LaunchLog />
        </div>
      )}
    </Dialog>
  );
}
