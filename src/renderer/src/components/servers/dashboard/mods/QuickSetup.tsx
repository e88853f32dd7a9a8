/*
 * Offers buttons that install Geyser or voice chat and connect it with a tunnel. A click checks
 * for obstacles, reads the tunnel quotas and then either installs at once or opens the tunnel
 * dialog. The dialog's callbacks carry on from there: they provide the content, take, create or
 * skip a tunnel, and connect both. These paths all run through `during`, which shares one busy
 * state and one way of reporting failures.
 */
import { useState } from 'react';
import { isGeyserCompatible } from '#shared/rules/geyser-compatibility';
import { canHaveGeyser } from '#shared/rules/server-kinds';
import type { PlayitCreationRegion } from '#shared/rules/tunnel-regions';
import type { ServerRecord } from '#shared/types/server-record';
import { whileBusy } from '../../../../hooks/useBusy';
import { toastFailure } from '../../../../lib/failure-text';
import { useTranslation } from '../../../../locales/useTranslation';
import { TunnelTypeDialog } from '../../../network/add/TunnelTypeDialog';
import {
  hasCompanionTunnel,
  makeCompanionTunnel,
  readQuotas,
  shouldPromptForQuickSetupTunnel,
  takeCompanionTunnel,
} from '../../../network/quick-setup/companion-tunnels';
import { deleteTunnel } from '../../../network/tunnel-requests';
import { Button } from '../../../ui/Button';
import { BlockPicture } from '../../../ui/pictures/BlockPicture';
import { Tooltip } from '../../../ui/Tooltip';
import { useGeyserVersions } from '../../wizard/version/useVersionLists';
import { provideContent, QUICK_SETUPS, type QuickSetupKind } from './quick-setup';
import { GEYSER, VOICE_CHAT } from './quick-setup-pictures';

const LOOKS = {
  geyser: { picture: GEYSER, label: 'aria.setupGeyserCrossplay' },
  voicechat: { picture: VOICE_CHAT, label: 'aria.setupVoiceChat' },
} as const;

/** Sets up Geyser for Bedrock players, or voice chat, with one click. */
export function QuickSetup({ server }: { readonly server: ServerRecord }) {
  const { t } = useTranslation('dashboard');
  const { serverType, version = '' } = server;
  const supported = useGeyserVersions();
  // The setup that is running, if any. Its button shows the progress and the other button is
  // disabled meanwhile.
  const [busy, setBusy] = useState<QuickSetupKind>();
  // The setup that the dialog is about. The initial value only gives the lookup below a valid key
  // until a click chooses one.
  const [chosen, setChosen] = useState<QuickSetupKind>('geyser');
  const [isChoosing, setIsChoosing] = useState(false);

  /** Resolves with true on success. */
  const during = async (kind: QuickSetupKind, work: () => Promise<unknown>): Promise<boolean> => {
    // Only an explicit false counts as not done. Work that resolves with undefined, such as
    // `installAlone`, is a success.
    const isDone = await whileBusy(
      (isBusy) => setBusy(isBusy ? kind : undefined),
      async () => (await work()) !== false,
      t(kind === 'geyser' ? 'mods.management.geyserSetupFailedTitle' : 'mods.management.quickAddFailed'),
    );
    return isDone ?? false;
  };
  const setUp = (kind: QuickSetupKind) =>
    during(kind, async () => {
      const { tunnelType, isInstalled, obstacleOf, connect } = QUICK_SETUPS[kind];
      // An obstacle concerns the installation alone, so content that is already there skips the
      // check. Voice chat defines no `obstacleOf` and gets undefined.
      const failure = isInstalled(server) ? undefined : obstacleOf?.(server);
      if (failure) throw { failure };
      // The tunnel is chosen before anything is installed. A service that does not answer must not block the
      // installation.
      await readQuotas();
      // Read once before the installation, because the answer decides both whether to ask now and
      // whether a tunnel must be made later.
      const hasTunnel = hasCompanionTunnel(server.id, tunnelType);
      // Returns whether the dialog was opened. If no prompt is needed, the caller simply goes on.
      const askForTunnel = () => {
        if (!shouldPromptForQuickSetupTunnel(tunnelType)) return false;
        setChosen(kind);
        setIsChoosing(true);
        return true;
      };
      // Ends with nothing installed. The dialog's callbacks install the content once the user has
      // decided, so cancelling leaves the server unchanged.
      if (!hasTunnel && askForTunnel()) return;
      await provideContent(kind, server);
      if (hasTunnel || (await makeCompanionTunnel(server, tunnelType))) return connect(server.id);
      // Another server may have taken the last free tunnel meanwhile.
      await readQuotas();
      askForTunnel();
    });

  // Belongs to the dialog and its callbacks. `setUp` looks up its own `kind` instead, because
  // `chosen` changes only with the next render.
  const { tunnelType, isInstalled, connect } = QUICK_SETUPS[chosen];
  // Continuing without a tunnel is offered only while the content is missing; otherwise that
  // choice would have nothing to install.
  const isMissing = !isInstalled(server);
  const installAlone = async () => {
    await provideContent(chosen, server);
    await connect(server.id);
  };
  const take = async (tunnelId: string) => {
    const isTaken = await during(chosen, async () => {
      await provideContent(chosen, server);
      return takeCompanionTunnel(server, tunnelId);
    });
    // Runs as a second step that is not awaited, so the dialog learns at once that the tunnel is
    // taken. A failure to connect does not turn that result into false.
    if (isTaken) void during(chosen, () => connect(server.id));
    return isTaken;
  };
  const replace = (deletedId: string | null, region: PlayitCreationRegion) =>
    during(chosen, async () => {
      // Comes before the deletion, so a failed installation throws while the old tunnel still
      // exists.
      await provideContent(chosen, server);
      // A null id means that no tunnel has to make room. If a deletion is refused, no new tunnel
      // is requested.
      const removal = deletedId ? await deleteTunnel(deletedId) : undefined;
      if (removal && !removal.success) {
        return toastFailure(t('mods.management.failedToDeleteTunnel'), removal);
      }
      if (await makeCompanionTunnel(server, tunnelType, region)) await connect(server.id);
    });

  const fitsGeyser = isGeyserCompatible(serverType, version, supported);
  const reason = supported
    ? t('mods.management.geyserNotSupportedWithLabel', { label: supported })
    : t('mods.management.geyserNotSupported');
  // Decides whether the button exists at all, while `fitsGeyser` decides whether it can be
  // clicked. It also sets the width below which labels are hidden, since two labels need more room
  // than one.
  const isGeyserOffered = canHaveGeyser(serverType, version);
  // An `obstacle` both disables the button and replaces its tooltip. While the setup runs, the
  // progress text takes precedence.
  const buttonOf = (kind: QuickSetupKind, obstacle?: string) => {
    const { picture, label } = LOOKS[kind];
    return (
      <Tooltip text={busy === kind ? t('mods.management.settingUp') : (obstacle ?? t(label))}>
        {/* A disabled button receives no pointer events, so the tooltip needs this element. */}
        <span>
          <Button
            variant="quiet"
            aria-label={t(label)}
            loading={busy === kind}
            disabled={obstacle !== undefined || (busy !== undefined && busy !== kind)}
            onClick={() => void setUp(kind)}
          >
            <BlockPicture {...picture} className="size-4 rounded-sm" />
            <span className={isGeyserOffered ? '@max-[27.5rem]:hidden' : '@max-[13rem]:hidden'}>
              {t(label)}
            </span>
          </Button>
        </span>
      </Tooltip>
    );
  };
  return (
    // The labels are shown only if they fit beside the tabs.
    <div className="@container flex min-w-20 flex-1 justify-end">
      {isGeyserOffered && buttonOf('geyser', fitsGeyser ? undefined : reason)}
      {buttonOf('voicechat')}
      <TunnelTypeDialog
        fixedType
        open={isChoosing}
        onClose={() => setIsChoosing(false)}
        server={server}
        selectedTunnelType={tunnelType}
        onLinkExisting={take}
        onCreateFixed={replace}
        onWithoutTunnel={isMissing ? () => void during(chosen, installAlone) : undefined}
      />
    </div>
  );
}
