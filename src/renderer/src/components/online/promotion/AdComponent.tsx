import { ChevronRight } from 'lucide-react';
import { type MouseEvent, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { AdEventMessage } from '#shared/types/contract/app/engagement';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useMediaQuery } from '../../../hooks/useMediaQuery';
import { cx } from '../../../lib/cx';
import { openServerLinking } from '../../../lib/dialog-events';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { BlockPicture } from '../../ui/pictures/BlockPicture';
import { useTheme } from '../../ui/theme/ThemeProvider';
import { themeClass } from '../../ui/theme/themes';
import { twoIslands } from './two-islands';

const tell = (event: AdEventMessage): void => host().ipc.send(IPC_CHANNELS.ENGAGEMENT_AD_EVENT, event);

/** The promotion counts as seen while at least this part of its slot is visible and uncovered. */
const MIN_VISIBLE_PART = 0.5;
const THRESHOLDS = [0, 0.25, MIN_VISIBLE_PART, 0.75, 1];

/** With these options, the browser also reports whether another element covers the slot. */
type CoverAwareInit = IntersectionObserverInit & { readonly trackVisibility: true; readonly delay: number };
type CoverAwareEntry = IntersectionObserverEntry & { readonly isVisible?: boolean };

/** Tells the host whether the slot is visible. The returned function stops that. */
function followVisibility(slot: Element): () => void {
  let wasVisible: boolean | undefined;
  const options: CoverAwareInit = { threshold: THRESHOLDS, trackVisibility: true, delay: 100 };
  const observer = new IntersectionObserver((entries) => {
    const latest: CoverAwareEntry | undefined = entries.at(-1);
    if (!latest) return;
    const visible = latest.intersectionRatio >= MIN_VISIBLE_PART && latest.isVisible !== false;
    if (visible !== wasVisible) tell({ type: 'slot_visibility', visible });
    wasVisible = visible;
  }, options);
  observer.observe(slot);
  return () => observer.disconnect();
}

interface Props {
  /** The screen that contains the slot. */
  readonly placement: 'home' | 'server_dashboard';
  readonly className?: string;
}

/**
 * A promotion for sharing a world with friends. It is the first element to be hidden when space is short, and
 * then does not count as shown. In the usage statistics, it is a "creative" in a "slot".
 */
export const AdComponent = (props: Props) =>
  useMediaQuery('(height >= 44rem)') ? <Slot {...props} /> : null;

function Slot({ placement, className }: Props) {
  const { t } = useTranslation('common');
  const slot = useRef<HTMLButtonElement>(null);
  const hasReducedMotion = useMediaQuery('(prefers-reduced-motion: reduce)');
  const [isPlaying, setIsPlaying] = useState(!hasReducedMotion);
  const adKind = isPlaying && !hasReducedMotion ? 'video' : 'image';
  useEffect(() => {
    const creative = { adId: 'multihost', adKind, clickable: true, userIsPremium: false } as const;
    tell({ type: 'creative_shown', placement, ...creative });
  }, [placement, adKind]);
  useEffect(() => {
    const stopFollowing = slot.current ? followVisibility(slot.current) : undefined;
    return () => {
      stopFollowing?.();
      tell({ type: 'creative_hidden' });
    };
  }, []);

  const open = ({ detail }: MouseEvent) => {
    // A click by keyboard has the click count 0.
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
      <span className="relative block">
        <BlockPicture {...twoIslands()} className="w-full" />
        {!hasReducedMotion && <Clip isPlaying={isPlaying} onChange={setIsPlaying} />}
      </span>
      <span className="flex h-8 items-center justify-between px-2.5">
        {t('common.ad.freeMultihost')}
        <ChevronRight aria-hidden className="size-4 text-muted" />
      </span>
    </button>
  );
}

/** Lets the rest of a new screen load first. */
const BEFORE_CLIP_MS = 1000;
/** The pause between two runs of the clip, until the length of the clip is known. */
const UNKNOWN_LENGTH_MS = 14_000;

function followFocus(onChange: () => void): () => void {
  addEventListener('focus', onChange);
  addEventListener('blur', onChange);
  return () => {
    removeEventListener('focus', onChange);
    removeEventListener('blur', onChange);
  };
}

interface ClipProps {
  readonly isPlaying: boolean;
  readonly onChange: (isPlaying: boolean) => void;
}

/**
 * An animation above the still picture. It plays once, fades out, and repeats after a pause as long as the
 * clip.
 */
function Clip({ isPlaying, onChange }: ClipProps) {
  const { theme } = useTheme();
  const prefersDark = useMediaQuery('(prefers-color-scheme: dark)');
  const source = new URL(`./clips/${themeClass(theme, prefersDark)}.webm`, import.meta.url).href;
  const video = useRef<HTMLVideoElement>(null);
  const [pauseMs, setPauseMs] = useState(UNKNOWN_LENGTH_MS);
  const hasFocus = useSyncExternalStore(followFocus, () => document.hasFocus());
  // biome-ignore lint/correctness/useExhaustiveDependencies: a clip for another theme has to be started too
  useEffect(() => {
    // While the user plays a game, the game needs the processor.
    if (!hasFocus) return video.current?.pause();
    const play = () => video.current?.play().catch(() => onChange(false));
    const timer = isPlaying ? setTimeout(play, BEFORE_CLIP_MS) : setTimeout(() => onChange(true), pauseMs);
    return () => clearTimeout(timer);
  }, [isPlaying, hasFocus, pauseMs, source, onChange]);
  return (
    <video
      ref={video}
      src={source}
      muted
      playsInline
      preload="none"
      disablePictureInPicture
      aria-hidden
      onLoadedMetadata={({ currentTarget: { duration } }) => {
        if (Number.isFinite(duration) && duration > 0) setPauseMs(Math.round(duration * 1000));
      }}
      onEnded={() => onChange(false)}
      className={cx(
        'absolute inset-0 size-full object-fill transition-opacity duration-450 ease-in-out',
        !isPlaying && 'opacity-0',
      )}
    />
  );
}
