/*
 * Renders the tunnels of one server with the actions around them: adding, linking, moving,
 * converting and deleting tunnels, refreshing the list and managing the account. Tunnels, servers
 * and pending creations come from shared stores and hooks, and the rows and the unused tunnels are
 * derived from them on render. A single state value names the open dialog, and a second one holds
 * the tunnel that a question is about. Table and buttons only set these values; the dialogs at the
 * end read them and start the work when the user confirms. A separate hook turns off outdated
 * tunnels in the background.
 */
import { CircleUserRound, Plus, RefreshCw } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import { isBedrockServer } from '#shared/rules/crossplay';
import { canHaveTunnel } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { useLiveStatus, useServerProperty } from '../../../hooks/server-hooks';
import { useBusy } from '../../../hooks/useBusy';
import type { TabProps } from '../../../lib/dashboard-tabs';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { isAccountLinked, useTunnelsStore } from '../../../stores/useTunnelsStore';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { IconButton } from '../../ui/IconButton';
import { Notice } from '../../ui/Notice';
import { ScrollArea } from '../../ui/ScrollArea';
import { TabPage } from '../../ui/TabPage';
import { Tooltip } from '../../ui/Tooltip';
import { PlayitAccountDialog } from '../account/PlayitAccountDialog';
import { PlayitLicenseModal } from '../account/PlayitLicenseModal';
import { suggestedKind } from '../add/kind-choices';
import { TunnelTypeDialog } from '../add/TunnelTypeDialog';
import { GeyserConfigBanner, GeyserConfigPanel } from '../geyser/GeyserConfigPanel';
import { useGeyserConfigHealth } from '../geyser/useGeyserConfigHealth';
import { PlayitPingButton } from '../latency/PlayitPingButton';
import { PlayitUpgradeDialog, type Quota } from '../limits/PlayitUpgradeDialog';
import { usePlayitLimits } from '../limits/playit-limits';
import { QuotaBadges } from '../limits/QuotaBadges';
import { legacyLinks } from '../links/link-rules';
import { isRunning } from '../links/tunnel-use';
import { PlayitRegionChangeButton } from '../regions/PlayitRegionChangeButton';
import { PlayitRegionChangeDialog } from '../regions/PlayitRegionChangeDialog';
import { type TunnelQuestion, TunnelsTable } from './TunnelsTable';
import { ConvertTunnelDialog, DeleteTunnelDialog, TunnelChangeConfirm } from './tunnel-questions';
import { rowsOf, unusedTunnels } from './tunnel-rows';
import {
  addTunnel,
  convertToVoice,
  disableLegacyTunnels,
  moveTunnel,
  refreshTunnels,
  removeTunnel,
  useTunnelCreations,
} from './tunnel-work';

/**
 * Turns off plain UDP tunnels of a Geyser server, which Geyser no longer supports. Returns whether to tell
 * the user.
 */
function useLegacyTunnels(
  server: ServerRecord,
  tunnels: readonly TunnelInfo[],
  isGeyserServer: boolean,
): boolean {
  // Ids already passed on for turning off. A ref fits because a change here needs no render, and
  // the set lasts as long as the component stays mounted.
  const handled = useRef(new Set<string>());
  // Never goes back to false while mounted, so the warning does not depend on the Geyser check
  // alone.
  const [hasTurnedOff, setHasTurnedOff] = useState(false);
  // Runs again after each change of the server or the tunnel list, including changes that follow
  // from turning a tunnel off. The set of handled ids keeps that from becoming a loop.
  useEffect(() => {
    const ids = new Set(legacyLinks(server, tunnels).map(({ tunnelId }) => tunnelId));
    // If the legacy ids are a and b, and a was handled before, only b is left here.
    const newTunnels = tunnels.filter(({ tunnelId }) => ids.has(tunnelId) && !handled.current.has(tunnelId));
    if (newTunnels.length === 0) return;
    // The ids are stored before the request starts, because the list can change and run this
    // effect again while the request is still under way.
    for (const { tunnelId } of newTunnels) handled.current.add(tunnelId);
    setHasTurnedOff(true);
    void disableLegacyTunnels(server.id, newTunnels);
  }, [server, tunnels]);
  // A link marked as the main voice chat does not count, even if its tunnel has the same type. A
  // link whose tunnel is not in the list does not count either.
  const hasPlainUdpTunnel = server.tunnels?.some(
    (link) =>
      link.mainVoiceChat !== true &&
      tunnels.some(
        ({ tunnelId, tunnelType }) => tunnelId === link.tunnelId && tunnelType === 'minecraft-bedrock',
      ),
  );
  // A Bedrock server uses such tunnels for itself and gets no warning. For others, either a
  // detected Geyser or a tunnel turned off here is enough, but the warning goes away once no such
  // link remains.
  return Boolean(hasPlainUdpTunnel) && !isBedrockServer(server) && (isGeyserServer || hasTurnedOff);
}

/**
 * The questions about a single tunnel, such as 'delete', 'convert' and 'region', come in through
 * TunnelQuestion. 'add' and 'existing' are two ways to open the same dialog, and 'take' asks
 * before a tunnel is taken from a running server.
 */
type OpenDialog =
  TunnelQuestion | 'add' | 'existing' | 'quota' | 'take' | 'licence' | 'account' | 'linkAccount';

/** The Tunnels tab: the tunnels of a server, and the account that they belong to. */
export function ServerTunnelsManagement({ server }: TabProps) {
  const { t } = useTranslation('dashboard');
  const tunnels = useTunnelsStore((state) => state.tunnels);
  const isLinked = useTunnelsStore(isAccountLinked);
  const { accountStatus, connectionState, agentFailure } = useTunnelsStore((state) => state.meta);
  const servers = useServerListStore((state) => state.servers);
  // Needed for both lists below, so that a tunnel still being created is taken into account in the
  // rows and among the unused ones.
  const creations = useTunnelCreations();
  const limits = usePlayitLimits();
  const geyser = useGeyserConfigHealth(server);
  const hasLegacyTunnels = useLegacyTunnels(server, tunnels, geyser.isGeyserServer);
  const rows = useMemo(() => rowsOf(server, tunnels, creations), [server, tunnels, creations]);

  const { failureText } = useHostTexts();
  // Matters only for a Bedrock server; for other servers the obstacle stays undefined whatever the
  // transport is.
  const transport = useServerProperty('transport', server.id);
  // If the live status already holds a reason, that text is shown; otherwise the general one for
  // Bedrock servers is used.
  const outside = useLiveStatus(server.id, (live) => live.outside);
  /** Why this server cannot use tunnels, and how players join without one. */
  const obstacle =
    isBedrockServer(server) && !canHaveTunnel({ transport })
      ? failureText(outside ?? { code: 'tunnelNotForBedrockServer', values: {} })
      : undefined;

  // With an obstacle, no unused tunnels are offered for linking. Rows of tunnels already linked
  // stay visible, so the user can still manage them.
  const unused = useMemo(
    () => (obstacle ? [] : unusedTunnels(tunnels, servers, creations)),
    [obstacle, tunnels, servers, creations],
  );

  // One value for all dialogs, so two of them can't be open at once. Undefined means that none is.
  const [open, setOpen] = useState<OpenDialog>();
  // Stays set after a dialog closes, so the dialogs that need a tunnel remain mounted and only
  // their open flag changes.
  const [chosen, setChosen] = useState<TunnelInfo>();
  const [kind, setKind] = useState<TunnelType>('minecraft-java');
  // The start value is never shown, because the quota dialog opens only through explain, which
  // sets the quota first.
  const [quota, setQuota] = useState<Quota>('tcp');
  /** The running server that uses the chosen tunnel. */
  const [usingServerName, setUsingServerName] = useState('');
  const { isBusy: isRefreshing, during } = useBusy();
  // Closes whichever dialog is open, unlike show, which checks the name first.
  const close = () => setOpen(undefined);
  /** Closing one dialog late must not close another that was opened since. */
  const show = (dialog: OpenDialog, isShown: boolean) =>
    setOpen((shown) => (isShown ? dialog : shown === dialog ? undefined : shown));

  const refresh = () => during(refreshTunnels);
  // Used by the quota badges and by add, so both lead to the same explanation.
  const explain = (nextQuota: Quota) => {
    setQuota(nextQuota);
    setOpen('quota');
  };
  const add = () => {
    // Only when both quotas are used up does the limit dialog replace the type dialog. With one of
    // them left, the type dialog opens with a suggested kind.
    if (limits.bothAtLimit) return explain('both');
    setKind(suggestedKind(limits, isBedrockServer(server)));
    setOpen('add');
  };
  // The question doubles as the name of the dialog, so a new TunnelQuestion value also needs a
  // dialog below that opens on it.
  const ask = (question: TunnelQuestion, tunnel: TunnelInfo) => {
    setChosen(tunnel);
    setOpen(question);
  };
  /** Links a tunnel to this server. If another running server uses the tunnel, the user is asked first. */
  const linkTunnel = (tunnelId: string) => {
    // The call can come from the type dialog, which has to go in every case. If the question
    // follows, its setOpen('take') comes later in the same handler and wins over this one.
    close();
    const has = (each: ServerRecord) => each.tunnels?.some((linked) => linked.tunnelId === tunnelId);
    // Only the id is passed in, and the tunnel may have left the list since it was offered.
    const tunnel = tunnels.find((each) => each.tunnelId === tunnelId);
    if (!tunnel) return void toast.error(t('tunnels.toasts.tunnelNotFound'));
    // Ends here with a message, so the same link is not made twice.
    if (has(server)) {
      return void toast.info(t('tunnels.toasts.alreadyLinked'), {
        description: t('tunnels.toasts.alreadyLinkedDesc'),
      });
    }
    // Read at the moment of the click and not subscribed to, so status changes of other servers
    // don't render this tab again.
    const { statuses } = useServerStatusStore.getState();
    // A tunnel that was unlinked from a running server stays open for its players.
    const usingServer = servers.find(
      (each) =>
        each.id !== server.id &&
        (has(each) || tunnel.openFor === each.id) &&
        isRunning(statuses.get(each.id)?.status),
    );
    // Servers that link to the tunnel but are not running don't lead to a question; the tunnel
    // moves at once.
    if (!usingServer) return void moveTunnel(server, tunnel);
    // If several running servers match, the question names the first one in the list. Name and
    // tunnel are set together with the dialog, so it opens with both in place.
    setUsingServerName(usingServer.name);
    setChosen(tunnel);
    setOpen('take');
  };

  // The label follows what the button opens: without a linked account the login prompt, otherwise
  // the account details, where a guest is invited to convert the account.
  const accountText = !isLinked
    ? 'tunnels.linkAccountBtn'
    : accountStatus === 'guest'
      ? 'tunnels.convertGuestTooltip'
      : 'tunnels.accountDetailsTooltip';
  // Kept in a constant because it appears in two places: bare when it can be used, and inside a
  // tooltip with the reason when it is disabled.
  const addButton = (
    <Button variant="main" disabled={!isLinked || obstacle !== undefined} onClick={add}>
      <Plus aria-hidden />
      {t('tunnels.addTunnel')}
    </Button>
  );
  // False without a linked account, so neither of its two places renders anything. It is placed in
  // both the description and the actions, and the container width of 54rem decides which one is
  // visible.
  const badges = isLinked && <QuotaBadges limits={limits} onAsk={explain} />;

  // An obstacle is shown once: as a notice above existing rows, or as the text of the empty state
  // when there are none. The table depends on rows and unused tunnels together, so with 0 rows and
  // 2 unused tunnels the empty state and the table both appear. The agent's failure is left out
  // when there is an obstacle.
  return (
    <div className="@container h-full">
      <TabPage
        fills
        title={
          <>
            {t('tunnels.title')}
            {connectionState === 'reconnecting' && (
              <Badge tone="starting" className="ml-2 align-text-bottom">
                {t('tunnels.reconnecting')}
              </Badge>
            )}
          </>
        }
        description={
          <>
            <span className={badges ? '@max-[54rem]:hidden' : undefined}>{t('tunnels.subtitle')}</span>
            {badges && <span className="inline-flex pt-0.5 @min-[54rem]:hidden">{badges}</span>}
          </>
        }
        actions={
          <>
            {badges && <span className="mr-1 @max-[54rem]:hidden">{badges}</span>}
            <IconButton label={t(accountText)} onClick={() => setOpen(isLinked ? 'account' : 'linkAccount')}>
              <CircleUserRound aria-hidden />
            </IconButton>
            <IconButton
              label={t('tunnels.refreshList')}
              loading={isRefreshing}
              onClick={() => void refresh()}
            >
              <RefreshCw aria-hidden />
            </IconButton>
            <PlayitRegionChangeButton server={server} />
            <PlayitPingButton iconOnly />
            {isLinked && !obstacle ? (
              addButton
            ) : (
              <Tooltip text={obstacle ?? t('tunnels.linkAccountTooltip')}>
                {/* A disabled button receives no pointer events, so the tooltip needs this element. */}
                <span>{addButton}</span>
              </Tooltip>
            )}
          </>
        }
      >
        <div className="flex h-full flex-col">
          <ScrollArea fade className="min-h-0 flex-1">
            <div className="flex flex-col gap-3 p-4">
              {hasLegacyTunnels && <Notice tone="warning" title={t('tunnels.legacyUdpWarning')} />}
              <GeyserConfigBanner geyser={geyser} />
              {agentFailure && !obstacle && (
                <Notice tone="error" title={t('setup:serverStartup.onlyInYourNetwork')}>
                  {failureText(agentFailure)} {t('setup:serverStartup.firewallInYourNetwork')}
                </Notice>
              )}
              {obstacle && rows.length > 0 && <Notice tone="warning" title={obstacle} />}
              {rows.length === 0 &&
                (obstacle ? (
                  <EmptyState title={t('tunnels.empty.noTunnelsTitle')} description={obstacle} />
                ) : isLinked ? (
                  <EmptyState
                    title={t('tunnels.empty.noTunnelsTitle')}
                    description={t('tunnels.empty.noTunnelsDesc')}
                  />
                ) : (
                  <EmptyState
                    title={t('tunnels.empty.noAccountTitle')}
                    description={t('tunnels.empty.noAccountDesc')}
                    action={
                      <Button variant="main" onClick={() => setOpen('linkAccount')}>
                        {t('tunnels.empty.linkAccountBtn')}
                      </Button>
                    }
                  />
                ))}
              {rows.length + unused.length > 0 && (
                <TunnelsTable
                  server={server}
                  rows={rows}
                  unused={unused}
                  onAsk={ask}
                  onLink={({ tunnelId }) => linkTunnel(tunnelId)}
                />
              )}
              {geyser.isGeyserServer && <GeyserConfigPanel geyser={geyser} server={server} />}
            </div>
          </ScrollArea>
          <p className="shrink-0 px-4 pt-1 pb-4 text-xs text-muted">
            {t('tunnels.utilizesPlayit')} ·{' '}
            <button
              type="button"
              onClick={() => setOpen('licence')}
              className="rounded-sm underline underline-offset-2 hover:text-text"
            >
              {t('tunnels.viewLicense')}
            </button>
          </p>
        </div>
      </TabPage>

      <TunnelTypeDialog
        open={open === 'add' || open === 'existing'}
        opensOnLink={open === 'existing'}
        onClose={() => setOpen((shown) => (shown === 'add' || shown === 'existing' ? undefined : shown))}
        server={server}
        selectedTunnelType={kind}
        onTunnelTypeChange={setKind}
        onConfirm={(region) => {
          // The dialog closes without waiting for the creation, which can go on while the user
          // does something else in the tab.
          close();
          // The kind comes from this component's state, which the dialog updates through
          // onTunnelTypeChange; only the region is handed over on confirmation.
          void addTunnel(server, kind, { region });
        }}
        onLinkExisting={linkTunnel}
      />
      <PlayitUpgradeDialog
        open={open === 'quota'}
        onClose={close}
        quota={quota}
        limits={limits}
        onLinkExisting={() => setOpen('existing')}
        onLinkAccount={() => setOpen('linkAccount')}
      />
      <PlayitLicenseModal open={open === 'licence'} onClose={close} />
      <PlayitAccountDialog
        showGuestAccountInfo={open === 'account'}
        setShowGuestAccountInfo={(isShown) => show('account', isShown)}
        showLoginPrompt={open === 'linkAccount'}
        setShowLoginPrompt={(isShown) => show('linkAccount', isShown)}
      />
      {chosen && (
        <>
          <TunnelChangeConfirm
            open={open === 'take'}
            onClose={close}
            serverName={usingServerName}
            additionalMessage={t('tunnels.unlinkConfirmMessage')}
            onConfirm={() => void moveTunnel(server, chosen)}
          />
          <DeleteTunnelDialog
            open={open === 'delete'}
            onClose={close}
            tunnel={chosen}
            onConfirm={() => removeTunnel(chosen)}
          />
          <ConvertTunnelDialog
            open={open === 'convert'}
            onClose={close}
            tunnel={chosen}
            onConfirm={() => convertToVoice(server, chosen)}
          />
          <PlayitRegionChangeDialog
            open={open === 'region'}
            onClose={close}
            target={{ tunnelId: chosen.tunnelId }}
            tunnels={[chosen]}
          />
        </>
      )}
    </div>
  );
}
