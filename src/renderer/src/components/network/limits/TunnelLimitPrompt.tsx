/*
 * Lets the user pick existing tunnels for a server when the account has no room for new ones, or
 * start without a tunnel. A click in a picker goes through `pick`, which asks first if another
 * server uses the tunnel, and then through `take`, which stores the choice and may add a matching
 * tunnel for the other edition. Nothing leaves the component until `confirm` hands the choice to
 * the caller and closes the dialog.
 */
import { useState } from 'react';
import type { TunnelInfo } from '#shared/types/tunnels';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { Button } from '../../ui/Button';
import { CardRadioGroup } from '../../ui/CardRadioGroup';
import { Dialog } from '../../ui/Dialog';
import { TunnelPicker } from '../links/TunnelPicker';
import type { TunnelUse } from '../links/tunnel-use';
import { findCompanionTunnelForSameServer, type PlayerKind, playerKindOf } from './companion';

/** The existing tunnels for a new server, or none. */
interface TunnelLimitChoice {
  /**
   * Null when no tunnel was chosen for this edition; both ids are null when the server starts
   * without one.
   */
  readonly javaTunnelId: string | null;
  readonly bedrockTunnelId: string | null;
  readonly startWithoutTunnel: boolean;
}

/**
 * Tunnel ids by kind of player. A missing key and an undefined value both mean that nothing is
 * chosen.
 */
type Tunnels = Readonly<Partial<Record<PlayerKind, string>>>;

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly onTunnelSelected: (choice: TunnelLimitChoice) => void;
  /** The players for whom the server needs a tunnel. */
  readonly needs: readonly PlayerKind[];
  /** Those for whose tunnel the account has no room. */
  readonly withoutRoom: readonly PlayerKind[];
  /** A running server cannot start without a tunnel any more. */
  readonly isRunning?: boolean;
}

/**
 * Stands in the choice state in place of the tunnels, and is also the value of the radio card.
 */
const WITHOUT_TUNNEL = 'without';

/**
 * `hint` is used when both editions lack room, `hintForOne` when only one of them does.
 */
const TEXTS = {
  java: {
    title: 'tunnelLimit.javaTunnels',
    hint: 'tunnelLimit.selectJavaTunnel',
    hintForOne: 'tunnelLimit.selectJavaTunnelBedrockAuto',
    empty: 'tunnelLimit.noAvailableJavaTunnels',
  },
  bedrock: {
    title: 'tunnelLimit.bedrockTunnels',
    hint: 'tunnelLimit.selectBedrockTunnel',
    hintForOne: 'tunnelLimit.selectBedrockTunnelJavaAuto',
    empty: 'tunnelLimit.noAvailableBedrockTunnels',
  },
} as const;

/** Shown when no more tunnels fit: the server takes over existing ones, or starts without. */
export function TunnelLimitPrompt(props: Props) {
  const { open, onOpenChange, onTunnelSelected, needs, withoutRoom, isRunning = false } = props;
  const { t } = useTranslation('setup');
  const accountTunnels = useTunnelsStore((state) => state.tunnels);
  // One state holds either tunnels or WITHOUT_TUNNEL, so the two exclude each other: picking a
  // tunnel clears the radio card, and choosing the card drops the tunnels.
  const [choice, setChoice] = useState<Tunnels | typeof WITHOUT_TUNNEL>({});
  /** A tunnel of another server, which the user has to confirm. */
  const [asked, setAsked] = useState<{ readonly tunnel: TunnelInfo; readonly serverName: string }>();
  // Kept apart from `asked`, which keeps its tunnel and server name after the confirmation closes.
  const [isAsking, setIsAsking] = useState(false);
  // A choice for one server must not apply to the next.
  useOnOpen(open, () => {
    setChoice({});
    // Closing the prompt hides the confirmation but leaves this flag as it was, so without the
    // reset an old question could appear again at the next opening.
    setIsAsking(false);
  });
  const needsBothEditions = needs.length > 1;
  // Geyser does not support plain UDP tunnels.
  const all = accountTunnels.filter(({ tunnelType }) => tunnelType !== 'minecraft-bedrock');
  // Empty while the user wants no tunnel, so the next pick starts from nothing.
  const chosen: Tunnels = choice === WITHOUT_TUNNEL ? {} : choice;

  // Selects a tunnel without asking. Its kind decides which edition it fills, and a tunnel of no
  // known kind is ignored.
  const take = (tunnel: TunnelInfo) => {
    const kind = playerKindOf(tunnel);
    if (!kind) return;
    const other = kind === 'java' ? 'bedrock' : 'java';
    // Looks for a tunnel of the same server for the other edition, but only if that edition also
    // lacks room and has no choice yet, so a pick by the user is not overwritten. The servers are
    // read at the time of the click, without subscribing to the list.
    const companion =
      withoutRoom.includes(other) && !chosen[other]
        ? findCompanionTunnelForSameServer(tunnel.tunnelId, other, useServerListStore.getState().servers, all)
        : undefined;
    // The companion's key is added only if one was found. With { bedrock: 'b1' } chosen, taking
    // the Java tunnel 'j1' gives { bedrock: 'b1', java: 'j1' }; an undefined companion must not
    // erase 'b1'.
    setChoice({
      ...chosen,
      [kind]: tunnel.tunnelId,
      ...(companion && { [other]: companion.tunnelId }),
    });
  };
  // Handles a click in a picker. The check for a second click comes before the check for use, so
  // that deselecting a tunnel of another server needs no confirmation.
  const pick = (tunnel: TunnelInfo, { isInUse, linkedServerName }: TunnelUse) => {
    const kind = playerKindOf(tunnel);
    if (!kind) return;
    // Clears only this edition; a companion that was added with the tunnel stays chosen.
    if (chosen[kind] === tunnel.tunnelId) return setChoice({ ...chosen, [kind]: undefined });
    if (!isInUse) return take(tunnel);
    // The choice stays unchanged until the user confirms. The general wording replaces a missing
    // or empty server name.
    setAsked({ tunnel, serverName: linkedServerName || t('tunnelLimit.anotherServer') });
    setIsAsking(true);
  };
  // Undefined ids become null, as TunnelLimitChoice requires. The caller gets the choice before
  // the prompt closes.
  const confirm = () => {
    onTunnelSelected({
      javaTunnelId: chosen.java ?? null,
      bedrockTunnelId: chosen.bedrock ?? null,
      startWithoutTunnel: choice === WITHOUT_TUNNEL,
    });
    onOpenChange(false);
  };

  // A running server takes precedence over the number of editions, and for it the card for
  // starting without a tunnel is not drawn either.
  const description = isRunning
    ? 'tunnelLimit.descRunning'
    : needsBothEditions
      ? 'tunnelLimit.descGeyser'
      : 'tunnelLimit.desc';
  const mainLabel =
    choice === WITHOUT_TUNNEL
      ? 'tunnelLimit.startWithoutTunnelShort'
      : needsBothEditions
        ? 'tunnelLimit.useSelectedTunnels'
        : 'tunnelLimit.useSelectedTunnel';

  // The main button needs at least one tunnel or the choice to start without. One tunnel is enough
  // even if both editions need one. The second dialog also depends on `open`, so it cannot outlast
  // the prompt.
  return (
    <>
      <Dialog
        open={open}
        onOpenChange={onOpenChange}
        width="medium"
        title={t('tunnelLimit.title')}
        description={t(description)}
        footer={
          <>
            <Button variant="quiet" onClick={() => onOpenChange(false)}>
              {t('common.cancel')}
            </Button>
            <Button
              variant="main"
              disabled={choice !== WITHOUT_TUNNEL && !chosen.java && !chosen.bedrock}
              onClick={confirm}
            >
              {t(mainLabel)}
            </Button>
          </>
        }
      >
        <div className="flex flex-col gap-4">
          {!isRunning && (
            <CardRadioGroup
              label={t('tunnelLimit.title')}
              value={choice === WITHOUT_TUNNEL ? WITHOUT_TUNNEL : undefined}
              onValueChange={setChoice}
              options={[
                {
                  value: WITHOUT_TUNNEL,
                  label: t('tunnelLimit.startWithoutTunnel'),
                  description: t('tunnelLimit.startWithoutTunnelDesc'),
                },
              ]}
            />
          )}
          {withoutRoom.map((kind) => {
            // Only editions without room get a picker. The headings depend on `needs` instead, so
            // a single picker still names its edition when the server needs two.
            const { title, hint, hintForOne, empty } = TEXTS[kind];
            return (
              <section key={kind}>
                {needsBothEditions && (
                  <>
                    <h3 className="font-medium">{t(title)}</h3>
                    <p className="mb-2 text-xs text-muted">{t(withoutRoom.length > 1 ? hint : hintForOne)}</p>
                  </>
                )}
                <TunnelPicker
                  label={t(title)}
                  tunnels={all.filter((tunnel) => playerKindOf(tunnel) === kind)}
                  value={chosen[kind]}
                  onPick={pick}
                  empty={t(needsBothEditions ? empty : 'tunnelLimit.noAvailableTunnels')}
                />
              </section>
            );
          })}
        </div>
      </Dialog>
      <Dialog
        open={open && isAsking}
        onOpenChange={setIsAsking}
        title={t('tunnelLimit.confirmTitle')}
        description={t('tunnelLimit.confirmInUse', { name: asked?.serverName ?? '' })}
        footer={
          <>
            <Button variant="quiet" onClick={() => setIsAsking(false)}>
              {t('common.cancel')}
            </Button>
            <Button
              variant="main"
              onClick={() => {
                setIsAsking(false);
                // Calls `take` directly, because `pick` would see that the tunnel is in use and
                // ask again.
                if (asked) take(asked.tunnel);
              }}
            >
              {t('tunnelLimit.confirm')}
            </Button>
          </>
        }
      >
        <p className="text-starting">{t('tunnelLimit.confirmMove')}</p>
      </Dialog>
    </>
  );
}
