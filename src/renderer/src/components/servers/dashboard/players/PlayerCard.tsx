/*
 * Draws one player as a card with two separate click targets: a button that fills the card calls
 * `onOpen`, and the checkbox above it calls `onTick`. The picture and the texts ignore the
 * pointer, so clicks on them reach the button below. The card holds no state; ticks, online state
 * and the busy flag come from the parent.
 */
import { memo } from 'react';
import type { PlayerEntry } from '#shared/types/contract/servers/live';
import { cx } from '../../../../lib/cx';
import { useTranslation } from '../../../../locales/useTranslation';
import { Badge } from '../../../ui/Badge';
import { Checkbox } from '../../../ui/Checkbox';
import { Head } from '../../../ui/Head';

/**
 * The card fills the height of its cell, so the grid must use this same number of pixels for its
 * rows. Content that needs more height calls for a larger value here.
 */
export const PLAYER_CARD_HEIGHT = 52;

interface Props {
  readonly player: PlayerEntry;
  readonly isOnline: boolean;
  readonly isTicked: boolean;
  /**
   * If false, the whitelist note stays hidden even for a player whose entry has `isWhitelisted`
   * set.
   */
  readonly hasWhitelist: boolean;
  /** Disabled while an action for several players runs. */
  readonly isBusy: boolean;
  /**
   * Receives the player, so that one function can serve all cards. It must keep its identity
   * between renders, as must `onTick`; a new function each time would defeat `memo` and redraw
   * every visible card.
   */
  readonly onOpen: (player: PlayerEntry) => void;
  readonly onTick: (player: PlayerEntry) => void;
}

/** One player: the checkbox selects the player, a click elsewhere opens the actions. */
export const PlayerCard = memo(function PlayerCard(props: Props) {
  const { player, isOnline, isTicked, hasWhitelist, isBusy, onOpen, onTick } = props;
  const { t } = useTranslation('dashboard');
  const { name, isOp, isBanned, isWhitelisted } = player;
  return (
    <div
      className={cx(
        'relative flex h-full items-center gap-3 rounded-lg border px-3 transition-colors',
        isTicked ? 'border-accent/60 bg-accent-soft' : 'bg-card hover:bg-raised/60',
        isBusy && 'opacity-45',
      )}
    >
      {/* This button lies below the other elements and fills the card, so that the whole card is clickable. */}
      <button
        type="button"
        aria-label={name}
        title={name}
        disabled={isBusy}
        onClick={() => onOpen(player)}
        className="absolute inset-0 rounded-[inherit]"
      />
      <Checkbox label={name} checked={isTicked} disabled={isBusy} onCheckedChange={() => onTick(player)} />
      <Head name={name} state={isOnline ? 'online' : 'offline'} className="pointer-events-none" />
      <div className="pointer-events-none relative min-w-0 flex-1">
        <div className="flex items-center gap-1.5">
          <span className={cx('truncate font-medium', !isOnline && 'text-muted')}>{name}</span>
          {isOp && <Badge tone="starting">{t('players.badgeOp')}</Badge>}
          {isBanned && <Badge tone="danger">{t('players.badgeBanned')}</Badge>}
        </div>
        <p className="truncate text-xs text-muted">
          <span className={isOnline ? 'text-online' : undefined}>
            {t(isOnline ? 'players.online' : 'players.offline')}
          </span>
          {hasWhitelist && isWhitelisted && ` · ${t('players.badgeWhitelisted')}`}
        </p>
      </div>
    </div>
  );
});
