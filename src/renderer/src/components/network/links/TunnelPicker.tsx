/*
 * Shows tunnels as a radio group that looks like a table, with a heading row above one row per
 * tunnel. The selection belongs to the parent: it passes the selected id in and hears of clicks
 * through the pick callback. Each row reads from the stores which server uses its tunnel, shows
 * that, and hands the same result to the callback, so the parent need not look it up again.
 */
import { RadioGroup } from 'radix-ui';
import { type ReactNode, useId } from 'react';
import type { TunnelInfo } from '#shared/types/tunnels';
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { addressText } from './tunnel-address';
import { SHORT_TYPE_BADGES } from './tunnel-badges';
import { type TunnelUse, useTunnelStatus } from './tunnel-use';

interface Props {
  /** The accessible name. */
  readonly label: string;
  readonly tunnels: readonly TunnelInfo[];
  /**
   * The id of the selected tunnel. The component replaces undefined before it reaches Radix,
   * because an undefined value would make the group uncontrolled and let it keep a selection of
   * its own.
   */
  readonly value: string | undefined;
  /** Also called when the user picks the selected tunnel again. */
  readonly onPick: (tunnel: TunnelInfo, use: TunnelUse) => void;
  /** Shown when there are no tunnels. */
  readonly empty: string;
}

/**
 * The heading and each row are separate grids, so they line up only because they share these
 * tracks. The minimum of 0 lets the two flexible columns shrink below their content; otherwise a
 * long server name or address would widen its own row instead of being truncated.
 */
const COLUMNS = 'grid grid-cols-[6rem_minmax(0,1.1fr)_minmax(0,1fr)_2.75rem_4.25rem] items-center gap-2 px-3';

/** A list of tunnels to choose from, which shows what server uses each tunnel. */
export function TunnelPicker({ label, tunnels, value, onPick, empty }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <div className="rounded-xl border">
      <div aria-hidden className={cx(COLUMNS, 'h-8 border-b text-xs font-medium text-muted')}>
        <span>{t('tunnels.typeDialog.table.type')}</span>
        <span className="truncate">{t('tunnels.typeDialog.table.linkedServer')}</span>
        <span>{t('tunnels.typeDialog.table.address')}</span>
        <span>{t('tunnels.typeDialog.table.port')}</span>
        <span>{t('tunnels.typeDialog.table.status')}</span>
      </div>
      {tunnels.length === 0 && <p className="p-4 text-center text-muted">{empty}</p>}
      <RadioGroup.Root aria-label={label} value={value ?? ''}>
        {tunnels.map((tunnel) => (
          <TunnelTableRow key={tunnel.tunnelId} tunnel={tunnel} onPick={onPick} />
        ))}
      </RadioGroup.Root>
    </div>
  );
}

interface RowProps {
  readonly tunnel: TunnelInfo;
  readonly onPick: Props['onPick'];
}

/**
 * A component of its own because the status hook has to run once per tunnel, and hooks cannot be
 * called inside a loop. A tunnel without a type gets the Java badge.
 */
function TunnelTableRow({ tunnel, onPick }: RowProps) {
  const { t } = useTranslation('dashboard');
  // Prefix for the ids of the cells. The radio button has no text itself, so it takes its name
  // from the address cell and its description from the type, server and status cells; the prefix
  // keeps these ids distinct between rows.
  const id = useId();
  // Called without a server id, so a tunnel shared by several servers shows the one it is
  // currently open for, or else the first one linked to it.
  const use = useTunnelStatus(tunnel.tunnelId);
  // Undefined until an address is known; the cell then shows the pending text in a muted colour.
  const address = addressText(tunnel);
  return (
    <div
      className={cx(
        COLUMNS,
        'relative h-10 border-b text-xs transition-colors last:rounded-b-[11px] last:border-b-0 hover:bg-raised/50 has-data-[state=checked]:bg-accent-soft',
      )}
    >
      {/* The radio button lies below the texts and fills the row, so that the whole row is clickable. */}
      <RadioGroup.Item
        value={tunnel.tunnelId}
        aria-labelledby={`${id}-address`}
        aria-describedby={`${id}-type ${id}-server ${id}-status`}
        onClick={() => onPick(tunnel, use)}
        className="absolute inset-0 rounded-[inherit]"
      />
      <Cell id={`${id}-type`}>
        <Badge truncates>{t(SHORT_TYPE_BADGES[tunnel.tunnelType ?? 'minecraft-java'])}</Badge>
      </Cell>
      <Cell id={`${id}-server`} title={use.linkedServerName ?? undefined}>
        {use.linkedServerName ? (
          <ServerName name={use.linkedServerName} isMuted={!use.isLinked} />
        ) : (
          <span className={cx('truncate', !use.isLinked && 'text-muted')}>
            {t('tunnels.typeDialog.table.noServerLinked')}
          </span>
        )}
        {use.isInUse && (
          <span className="shrink-0 whitespace-pre text-danger">{t('tunnels.typeDialog.table.inUse')}</span>
        )}
      </Cell>
      <Cell id={`${id}-address`} title={address}>
        <span className={cx('truncate', address ? 'font-mono' : 'text-muted')}>
          {address ?? t('tunnels.typeDialog.table.pending')}
        </span>
      </Cell>
      <Cell>
        <span className="tabular-nums">{tunnel.localPort}</span>
      </Cell>
      <Cell id={`${id}-status`}>
        {tunnel.status === 'enabled' ? (
          <span className="text-online">{t('tunnels.typeDialog.table.enabled')}</span>
        ) : (
          <span className="text-danger">{t('tunnels.typeDialog.table.disabled')}</span>
        )}
      </Cell>
    </div>
  );
}

/** The last characters of a long name stay visible, because similar names differ at their end. */
const ENDING_LETTERS = 8;

/**
 * Splits a long name in two so that only its beginning is truncated. Screen readers get the whole
 * name from the hidden copy, and the two halves are hidden from them so that the name is not read
 * twice.
 */
function ServerName({ name, isMuted }: { readonly name: string; readonly isMuted: boolean }) {
  // Split by code points, not UTF-16 units, so that the cut cannot fall inside a surrogate pair
  // such as an emoji.
  const letters = Array.from(name);
  const colour = isMuted && 'text-muted';
  // Up to 16 letters stay in one piece. A name of 17 is split into 9 that may be truncated and 8
  // that stay.
  if (letters.length <= 2 * ENDING_LETTERS) return <span className={cx('truncate', colour)}>{name}</span>;
  return (
    <>
      <span className="sr-only">{name}</span>
      <span aria-hidden className={cx('flex min-w-0 whitespace-pre', colour)}>
        <span className="truncate">{letters.slice(0, -ENDING_LETTERS).join('')}</span>
        <span className="shrink-0">{letters.slice(-ENDING_LETTERS).join('')}</span>
      </span>
    </>
  );
}

interface CellProps {
  /**
   * Needed only where the radio button refers to the cell; the port cell has none.
   */
  readonly id?: string;
  /** The full text of a truncated cell. */
  readonly title?: string;
  readonly children: ReactNode;
}

/**
 * Clicks pass through the cell to the radio button beneath it. The relative position keeps the
 * text painted above that button, which is absolutely positioned and comes earlier in the row.
 */
const Cell = ({ id, title, children }: CellProps) => (
  <span id={id} title={title} className="pointer-events-none relative flex min-w-0 items-center">
    {children}
  </span>
);
