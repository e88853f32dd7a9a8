import { type ReactNode, useMemo, useState } from 'react';
import { cx } from '../../lib/cx';
import { isSafePicture } from './safe-picture';

/** 24, 32 and 48 pixels. */
const SIZES = { small: 'size-6', normal: 'size-8', large: 'size-12' } as const;
const DOTS = { small: 'size-2 ring-2', normal: 'size-2.5 ring-2', large: 'size-3 ring-3' } as const;

export interface PortraitProps {
  readonly name: string;
  /** The picture as a data URL. If it is missing or cannot be shown, a picture is made from the name. */
  readonly picture?: string | null;
  readonly size?: keyof typeof SIZES;
  /** Online users get a dot, offline users are dimmed. */
  readonly state?: 'online' | 'offline';
  readonly className?: string;
}

interface Props extends PortraitProps {
  readonly shape: string;
  /** Shown without a picture. */
  readonly children: ReactNode;
}

/** The frame of heads and avatars. It has no accessible name, because the name is shown beside it. */
export function Portrait({ picture, size = 'normal', state, shape, className, children }: Props) {
  const [broken, setBroken] = useState<string>();
  const isSafe = useMemo(() => Boolean(picture && isSafePicture(picture)), [picture]);
  return (
    <span aria-hidden className={cx('relative block shrink-0', SIZES[size], className)}>
      <span
        className={cx(
          'block size-full overflow-hidden *:size-full',
          shape,
          state === 'offline' && 'opacity-55',
        )}
      >
        {picture && isSafe && picture !== broken ? (
          <img
            src={picture}
            alt=""
            draggable={false}
            onError={() => setBroken(picture)}
            className="object-cover [image-rendering:pixelated]"
          />
        ) : (
          children
        )}
      </span>
      {state === 'online' && (
        <span
          className={cx('absolute -right-0.5 -bottom-0.5 rounded-full bg-online ring-surface', DOTS[size])}
        />
      )}
    </span>
  );
}
