/*
 * Shows the tunnels of one server as a table, with a compact layout for narrow widths, and below
 * it the tunnels that no server uses. Both layouts build their rows from the same cell functions,
 * so a change to a cell reaches both. Main flags, unlinking, canceling a creation and switching on
 * or off start their work here through tunnel-work, while region, conversion, deletion and linking
 * are handed to the parent. Rows and unused tunnels come in as props. The one piece of local state
 * is the requested value of a switch.
 */
import { Ellipsis, Globe, Link, Mic, Trash2, Unlink, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import { mainFlagOf } from '#shared/rules/tunnel-links';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { whileBusy } from '../../../hooks/useBusy';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Card } from '../../ui/Card';
import { Checkbox } from '../../ui/Checkbox';
import { IconButton } from '../../ui/IconButton';
import { Menu } from '../../ui/Menu';
import { Switch } from '../../ui/Switch';
import { type Column, Table } from '../../ui/Table';
import { addressText } from '../links/tunnel-address';
import { TYPE_BADGES } from '../links/tunnel-badges';
import { LocalPort } from './LocalPort';
import { TunnelAddress } from './TunnelAddress';
import { hasNotes, TunnelNotes } from './TunnelNotes';
import type { TunnelRow } from './tunnel-rows';
import { cancelCreation, setMainTunnel, switchTunnel, unlinkTunnel } from './tunnel-work';

/**
 * The actions that the parent has to carry out. The table reports which one was picked and for
 * which tunnel, and starts no request for it.
 */
export type TunnelQuestion = 'region' | 'convert' | 'delete';

interface Props {
  readonly server: ServerRecord;
  /**
   * A row without `tunnel` is still shown, with placeholders. Its `isNew` decides whether it
   * offers a cancel button.
   */
  readonly rows: readonly TunnelRow[];
  /** The tunnels without a server. */
  readonly unused: readonly TunnelInfo[];
  /**
   * Called from the row menu, which exists only for a row with a tunnel, so the tunnel is always
   * defined.
   */
  readonly onAsk: (question: TunnelQuestion, tunnel: TunnelInfo) => void;
  readonly onLink: (tunnel: TunnelInfo) => void;
}

/**
 * Pairs each flag of a server's link with the text key of its title. `as const` keeps the literal
 * types, so that a flag can index the link and `t` receives a known key. Both layouts go through
 * this list in the same order.
 */
const MAIN_COLUMNS = [
  ['mainJava', 'tunnels.table.mainJava'],
  ['mainBedrock', 'tunnels.table.mainBedrock'],
] as const;

/** The accessible name of a control that each row has. */
const withAddress = (label: string, tunnel: TunnelInfo | undefined): string =>
  [label, tunnel && addressText(tunnel)].filter(Boolean).join(': ');

/** Below this width, each row shows its column titles beside the values. */
const NARROW = 840;

/** The tunnels of a server: public address, local port and state. */
export function TunnelsTable({ server, rows, unused, onAsk, onLink }: Props) {
  const { t } = useTranslation(['dashboard', 'common']);
  // Needs just the type, so it accepts a table row as well as an unused tunnel. A missing type
  // gets the Java badge.
  const typeOf = ({ tunnelType }: Pick<TunnelInfo, 'tunnelType'>) => (
    <Badge>{t(TYPE_BADGES[tunnelType ?? 'minecraft-java'])}</Badge>
  );
  const pending = <span className="text-muted">{t('tunnels.row.pending')}</span>;
  const addressOf = ({ tunnel }: TunnelRow) => (tunnel ? <TunnelAddress tunnel={tunnel} /> : pending);

  // Gives a falsy value when the row has no tunnel or when the tunnel's type belongs to the other
  // flag. Callers depend on that to choose what they show instead. A tunnel whose type maps to
  // 'mainJava' thus gets a checkbox for that flag and none for 'mainBedrock'. The box shows the
  // stored link, so it changes once the server record does.
  const mainOf = ({ link, tunnel }: TunnelRow, flag: 'mainJava' | 'mainBedrock', label: string) =>
    tunnel &&
    mainFlagOf(tunnel.tunnelType, server) === flag && (
      <span className="inline-flex align-middle">
        <Checkbox
          label={withAddress(label, tunnel)}
          checked={link[flag] === true}
          onCheckedChange={(isMain) => void setMainTunnel(server.id, link.tunnelId, flag, isMain)}
        />
      </span>
    );
  // The key changes from undefined to the id when the tunnel gets its address. React then mounts a
  // new switch, so a requested value never carries over from one tunnel to another.
  const enableOf = ({ tunnel }: TunnelRow) => (
    <EnableSwitch key={tunnel?.tunnelId} tunnel={tunnel} label={t('tunnels.table.enable')} />
  );
  // Has three outcomes: the menu for a row with a tunnel, a cancel button for one in creation, and
  // nothing for a linked tunnel that has not been received yet. For a creation, `tunnelId` is the
  // temporary id by which cancelCreation finds it.
  const actionsOf = ({ link: { tunnelId }, tunnel, isNew }: TunnelRow) =>
    tunnel ? (
      <Menu
        entries={[
          {
            kind: 'action',
            id: 'region',
            label: t('playitRegion.change'),
            icon: <Globe aria-hidden />,
            onSelect: () => onAsk('region', tunnel),
          },
          ...(tunnel.tunnelType === 'minecraft-bedrock' &&
          tunnel.localPort === TUNNEL_KINDS['mc-simple-voice-chat'].usualPort
            ? [
                {
                  kind: 'action',
                  id: 'convert',
                  label: t('tunnels.row.convertToVoice'),
                  icon: <Mic aria-hidden />,
                  // Offered only for a Bedrock tunnel whose local port equals the usual voice chat
                  // port. For other tunnels the spread adds an empty array, so the menu has no
                  // gap.
                  onSelect: () => onAsk('convert', tunnel),
                } as const,
              ]
            : []),
          {
            kind: 'action',
            id: 'unlink',
            label: t('tunnels.row.unlinkTooltip'),
            icon: <Unlink aria-hidden />,
            // Runs without a question, because unlinkTunnel changes the server's links and sends
            // no request to delete the tunnel.
            onSelect: () => void unlinkTunnel(server.id, tunnelId),
          },
          { kind: 'separator', id: 'end' },
          {
            kind: 'action',
            id: 'delete',
            label: t('tunnels.row.deleteTooltip'),
            icon: <Trash2 aria-hidden />,
            danger: true,
            onSelect: () => onAsk('delete', tunnel),
          },
        ]}
      >
        <IconButton label={t('tunnels.table.actions')} aria-description={addressText(tunnel)}>
          <Ellipsis aria-hidden />
        </IconButton>
      </Menu>
    ) : (
      isNew && (
        <IconButton
          label={t('tunnels.row.cancelCreationTooltip')}
          onClick={() => void cancelCreation(server.id, tunnelId)}
        >
          <X aria-hidden />
        </IconButton>
      )
    );

  // Built on each render, because the cells close over the current server, callbacks and
  // translation.
  const columns: readonly Column<TunnelRow>[] = [
    { id: 'type', header: t('tunnels.table.type'), width: 'w-30', cell: typeOf },
    { id: 'address', header: t('tunnels.table.publicAddress'), cell: addressOf },
    {
      id: 'port',
      header: t('tunnels.table.localPort'),
      width: 'w-27',
      cell: ({ tunnel }) => (tunnel ? <LocalPort tunnel={tunnel} /> : pending),
    },
    ...MAIN_COLUMNS.map(
      ([flag, header]): Column<TunnelRow> => ({
        id: flag,
        header: t(header),
        width: 'w-26',
        align: 'center',
        // mainOf can return false, which `??` would let through and React would render as an empty
        // cell. With `||`, both false and undefined become the dash.
        cell: (row) => mainOf(row, flag, t(header)) || <span className="text-muted">—</span>,
      }),
    ),
    { id: 'enable', header: t('tunnels.table.enable'), width: 'w-20', align: 'center', cell: enableOf },
    { id: 'actions', width: 'w-14', align: 'center', cell: actionsOf },
  ];

  // Puts address, switch and actions on the first line and the remaining values on a second one
  // that may wrap. Notes are added here directly, while the wide layout passes them through the
  // table's `note`.
  const narrowRow = (row: TunnelRow): ReactNode => (
    <div className={cx('flex flex-col', !row.tunnel && 'text-muted')}>
      <div className="flex h-8 items-center gap-3">
        <div className="min-w-0 flex-1">{addressOf(row)}</div>
        {enableOf(row)}
        {actionsOf(row)}
      </div>
      <div className="flex min-h-7 flex-wrap items-center gap-x-3 gap-y-1 text-xs text-muted">
        {typeOf(row)}
        {row.tunnel && (
          <span className="flex items-center gap-1.5">
            {t('tunnels.table.localPort')} <LocalPort tunnel={row.tunnel} />
          </span>
        )}
        {MAIN_COLUMNS.map(([flag, header]) => {
          // Without a checkbox the title is left out too, so this layout shows no dash for a flag
          // that does not apply.
          const box = mainOf(row, flag, t(header));
          return (
            box && (
              <span key={flag} className="flex items-center gap-1.5">
                {box} {t(header)}
              </span>
            )
          );
        })}
      </div>
      {row.tunnel && hasNotes(row.tunnel) && <TunnelNotes tunnel={row.tunnel} />}
    </div>
  );

  return (
    <Card className="overflow-hidden">
      {rows.length > 0 && (
        <Table
          label={t('tunnels.title')}
          columns={columns}
          rows={rows}
          rowKey={({ link }) => link.tunnelId}
          note={{
            from: 'address',
            text: ({ tunnel }) => tunnel && hasNotes(tunnel) && <TunnelNotes tunnel={tunnel} />,
          }}
          narrow={{ below: NARROW, row: narrowRow }}
          className="[&_tr:first-child>td]:h-12"
        />
      )}
      {unused.length > 0 && (
        <ul
          aria-label={t('tunnels.typeDialog.table.noServerLinked')}
          className={rows.length > 0 ? 'border-t' : undefined}
        >
          {unused.map((tunnel) => (
            <li
              key={tunnel.tunnelId}
              className="flex min-h-11 items-center gap-3 border-t px-3 py-1.5 text-xs text-muted first:border-t-0"
            >
              <span className="w-27 shrink-0">{typeOf(tunnel)}</span>
              <span className="min-w-0 flex-1 truncate font-mono">{addressText(tunnel)}</span>
              <span className="shrink-0">{t('tunnels.typeDialog.table.noServerLinked')}</span>
              <Button
                variant="soft"
                size="small"
                aria-description={addressText(tunnel)}
                onClick={() => onLink(tunnel)}
              >
                <Link aria-hidden />
                {t('tunnels.typeDialog.linkTunnel')}
              </Button>
            </li>
          ))}
        </ul>
      )}
    </Card>
  );
}

interface SwitchProps {
  /** Undefined while the tunnel is being created. */
  readonly tunnel: TunnelInfo | undefined;
  /**
   * The plain column title. withAddress appends the address, so "Enable" becomes "Enable:
   * a.example" and the switches of different rows can be told apart by name.
   */
  readonly label: string;
}

/** Shows the requested state until the service has answered. */
function EnableSwitch({ tunnel, label }: SwitchProps) {
  // Undefined means that no request is under way. False is a real value here, a request to turn
  // off, so the checks below compare with undefined or use `??` instead of testing for truth.
  const [pendingValue, setPendingValue] = useState<boolean>();
  const isOn = tunnel?.status === 'enabled';
  const change = async (next: boolean) => {
    // Ignores further clicks until the first request is answered, so two opposite requests for one
    // tunnel cannot overlap.
    if (!tunnel || pendingValue !== undefined) return;
    // The requested value is dropped when the work ends, whatever the outcome, and the switch
    // follows `status` again. After a refused attempt to turn a disabled tunnel on, it goes from
    // on back to off, and switchTunnel has shown the failure.
    await whileBusy(
      (isBusy) => setPendingValue(isBusy ? next : undefined),
      () => switchTunnel(tunnel.tunnelId, next),
    );
  };
  // Without a tunnel the switch is disabled and drawn as on.
  return (
    <span className="inline-flex align-middle">
      <Switch
        label={withAddress(label, tunnel)}
        disabled={!tunnel}
        checked={tunnel ? (pendingValue ?? isOn) : true}
        onCheckedChange={(next) => void change(next)}
      />
    </span>
  );
}
