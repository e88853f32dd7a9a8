import { ChevronRight } from 'lucide-react';
import { type MouseEvent, useEffect, useRef } from 'react';
import type { AdEventMessage } from '#shared/types/contract/app/engagement';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useMediaQuery } from '../../../hooks/useMediaQuery';
import { cx } from '../../../lib/cx';
import { openServerLinking } from '../../../lib/dialog-events';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { BlockPicture } from '../../ui/pictures/BlockPicture';
import { sea } from '../../ui/pictures/sea';

const tell = (event: AdEventMessage): void => host().ipc.send(IPC_CHANNELS.ENGAGEMENT_AD_EVENT, event);

/** Half of it has to be in sight, and nothing over it. */
const SEEN_SHARE = 0.5;
const SHARES = [0, 0.25, SEEN_SHARE, 0.75, 1];

/** The browser also says whether something lies over an element. */
type CoverAwareInit = IntersectionObserverInit & { readonly trackVisibility: true; readonly delay: number };
type CoverAwareEntry = IntersectionObserverEntry & { readonly isVisible?: boolean };

/** Tells the host whether the slot is really seen. The returned function ends it. */
function followSight(slot: Element): () => void {
  let wasVisible: boolean | undefined;
  const options: CoverAwareInit = { threshold: SHARES, trackVisibility: true, delay: 100 };
  const observer = new IntersectionObserver((entries) => {
    const latest: CoverAwareEntry | undefined = entries.at(-1);
    if (!latest) return;
    const visible = latest.intersectionRatio >= SEEN_SHARE && latest.isVisible !== false;
    if (visible !== wasVisible) tell({ type: 'slot_visibility', visible });
    wasVisible = visible;
  }, options);
  observer.observe(slot);
  return () => observer.disconnect();
}

interface Props {
  /** The screen on which it is shown. */
  readonly placement: 'home' | 'server_dashboard';
  readonly className?: string;
}

/** Leads to sharing a world with friends. Where room is short, it is the first to go, and nothing counts as shown. */
export const AdComponent = (props: Props) =>
  useMediaQuery('(height >= 44rem)') ? <Slot {...props} /> : null;

function Slot({ placement, className }: Props) {
  const { t } = useTranslation('common');
  const slot = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (!slot.current) return;
    const creative = { adId: 'multihost', adKind: 'image', clickable: true, userIsPremium: false } as const;
    tell({ type: 'creative_shown', placement, ...creative });
    const endSight = followSight(slot.current);
    return () => {
      endSight();
      tell({ type: 'creative_hidden' });
    };
  }, [placement]);

  const open = ({ detail }: MouseEvent) => {
    // The keyboard clicks without a count of clicks.
    tell({ type: 'click', inputMethod: detail > 0 ? 'pointer' : 'keyboard' });
    openServerLinking();
  };
  return (
    <button
      ref={slot}
      type="button"
      aria-label={t('common.ad.learnMultihost')}
      onClick={open}
      className={cx(
        'group shrink-0 overflow-hidden rounded-lg bg-card text-left text-xs font-medium transition-colors hover:bg-raised',
        className,
      )}
    >
      <BlockPicture {...TWO_ISLANDS} className="w-full" />
      <span className="flex h-8 items-center justify-between px-2.5">
        {t('common.ad.freeMultihost')}
        <ChevronRight aria-hidden className="size-4 text-muted" />
      </span>
    </button>
  );
}

/** A boat between two islands. */
const TWO_ISLANDS = {
  width: 58,
  height: 22,
  blocks: [
    ['glow', 36, 2, 3, 3],
    ['leaf', 5, 5, 6, 4],
    ['wood', 7, 9, 2, 3],
    ['grass', 0, 12, 16, 2],
    ['earth', 0, 14, 13, 2],
    ['wood', 29, 4, 1, 9],
    ['cloth', 25, 6, 4, 5],
    ['cloth', 30, 6, 4, 5],
    ['wood', 23, 13, 13, 1],
    ['earth', 25, 14, 9, 2],
    ['wood', 46, 7, 8, 1],
    ['cloth', 47, 8, 6, 4],
    ['earth', 49, 9, 2, 3],
    ['grass', 42, 12, 16, 2],
    ['earth', 45, 14, 13, 2],
    ...sea(58, 22, 15),
  ],
} as const;
