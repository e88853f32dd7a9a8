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
  readonly javaTunnelId: string | null;
  readonly bedrockTunnelId: string | null;
  readonly startWithoutTunnel: boolean;
}

type Tunnels = Readonly<Partial<Record<PlayerKind, string>>>;

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly onTunnelSelected: (choice: TunnelLimitChoice) => void;
  /** "geyser" for a server that needs tunnels for Java and Bedrock players. */
  readonly mode?: 'single' | 'geyser';
  readonly javaLimitReached?: boolean;
  readonly bedrockLimitReached?: boolean;
}

const WITHOUT_TUNNEL = 'without';

/** Shown when no more tunnels fit: the new server takes over existing ones, or starts without. */
export function TunnelLimitPrompt(props: Props) {
  const { open, onOpenChange, onTunnelSelected, mode = 'single' } = props;
  const { javaLimitReached, bedrockLimitReached } = props;
  const { t } = useTranslation('setup');
  const accountTunnels = useTunnelsStore((state) => state.tunnels);
  const [choice, setChoice] = useState<Tunnels | typeof WITHOUT_TUNNEL>({});
  /** A tunnel of another server, which the user has to confirm. */
  const [asked, setAsked] = useState<{ readonly tunnel: TunnelInfo; readonly serverName: string }>();
  const [isAsking, setIsAsking] = useState(false);
  // A choice for one server must not apply to the next.
  useOnOpen(open, () => {
    setChoice({});
    setIsAsking(false);
  });
  const needsBothEditions = mode === 'geyser';
  // Geyser does not support plain UDP tunnels.
  const all = needsBothEditions
    ? accountTunnels.filter(({ tunnelType }) => tunnelType !== 'minecraft-bedrock')
    : accountTunnels;
  const isFull = { java: javaLimitReached === true, bedrock: bedrockLimitReached === true };
  const chosen: Tunnels = choice === WITHOUT_TUNNEL ? {} : choice;

  const take = (tunnel: TunnelInfo) => {
    const kind = playerKindOf(tunnel);
    if (!kind) return;
    const other = kind === 'java' ? 'bedrock' : 'java';
    const companion =
      needsBothEditions && isFull[other] && !chosen[other]
        ? findCompanionTunnelForSameServer(tunnel.tunnelId, other, useServerListStore.getState().servers, all)
        : undefined;
    setChoice({
      ...chosen,
      [kind]: tunnel.tunnelId,
      ...(companion && { [other]: companion.tunnelId }),
    });
  };
  const pick = (tunnel: TunnelInfo, { isInUse, linkedServerName }: TunnelUse) => {
    const kind = playerKindOf(tunnel);
    if (!kind) return;
    if (chosen[kind] === tunnel.tunnelId) return setChoice({ ...chosen, [kind]: undefined });
    if (!isInUse) return take(tunnel);
    setAsked({ tunnel, serverName: linkedServerName || t('tunnelLimit.anotherServer') });
    setIsAsking(true);
  };
  const confirm = () => {
    onTunnelSelected({
      javaTunnelId: chosen.java ?? null,
      bedrockTunnelId: chosen.bedrock ?? null,
      startWithoutTunnel: choice === WITHOUT_TUNNEL,
    });
    onOpenChange(false);
  };

  const sections = needsBothEditions
    ? [
        isFull.java && {
          kind: 'java' as const,
          title: t('tunnelLimit.javaTunnels'),
          hint: t(
            isFull.bedrock ? 'tunnelLimit.selectJavaTunnel' : 'tunnelLimit.selectJavaTunnelBedrockAuto',
          ),
          empty: t('tunnelLimit.noAvailableJavaTunnels'),
          tunnels: all.filter((tunnel) => playerKindOf(tunnel) === 'java'),
        },
        isFull.bedrock && {
          kind: 'bedrock' as const,
          title: t('tunnelLimit.bedrockTunnels'),
          hint: t(
            isFull.java ? 'tunnelLimit.selectBedrockTunnel' : 'tunnelLimit.selectBedrockTunnelJavaAuto',
          ),
          empty: t('tunnelLimit.noAvailableBedrockTunnels'),
          tunnels: all.filter((tunnel) => playerKindOf(tunnel) === 'bedrock'),
        },
      ].filter((section) => section !== false)
    : [
        {
          kind: 'java' as const,
          title: t('tunnelLimit.javaTunnels'),
          hint: undefined,
          empty: t('tunnelLimit.noAvailableTunnels'),
          tunnels: all.filter(({ tunnelType }) => tunnelType === 'minecraft-java'),
        },
      ];
  const mainLabel =
    choice === WITHOUT_TUNNEL
      ? 'tunnelLimit.startWithoutTunnelShort'
      : needsBothEditions
        ? 'tunnelLimit.useSelectedTunnels'
        : 'tunnelLimit.useSelectedTunnel';

  return (
    <>
      <Dialog
        open={open}
        onOpenChange={onOpenChange}
        width="medium"
        title={t('tunnelLimit.title')}
        description={t(needsBothEditions ? 'tunnelLimit.descGeyser' : 'tunnelLimit.desc')}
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
          {sections.map(({ kind, title, hint, empty, tunnels }) => (
            <section key={kind}>
              {hint && (
                <>
                  <h3 className="font-medium">{title}</h3>
                  <p className="mb-2 text-xs text-muted">{hint}</p>
                </>
              )}
              <TunnelPicker
                label={title}
                tunnels={tunnels}
                value={chosen[kind]}
                onPick={pick}
                empty={empty}
              />
            </section>
          ))}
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
