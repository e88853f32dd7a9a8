/*
 * Draws a few ink blobs at random places and calls onDone when their time is up. The fading is
 * left to CSS, while a timer decides the end.
 */
import { useEffect, useState } from 'react';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { random } from '../../../lib/confetti';
import './celebrations.css';

const BLOBS = 6;
/**
 * Must match the 2.6s of the animation class below, or the blobs go too early or linger after it.
 */
const LASTS_MS = 2600;

const OUTLINE =
  'M162 100C161 104 139 107 137 116C135 124 151 146 149 150C146 154 129 137 122 138C115 139 113 158 107 158C102 157 97 135 90 137C82 138 67 166 63 164C59 163 67 136 63 128C60 120 43 119 42 115C41 110 58 107 58 100C58 93 37 79 39 74C42 70 69 79 73 73C78 67 60 40 64 38C68 35 86 55 95 56C103 58 111 45 115 46C119 48 113 63 120 65C127 68 151 55 154 59C158 63 139 83 141 90C142 96 163 96 162 100z';
/**
 * Centre x, centre y and radius within the 200 by 200 view box. The x also serves as the React
 * key, so it must differ between droplets.
 */
const DROPLETS = [
  [34, 42, 10],
  [170, 48, 7],
  [164, 158, 12],
  [38, 154, 8],
  [104, 14, 6],
] as const;

const throwBlob = (_: unknown, id: number) => ({
  id,
  left: `${random(15, 85)}%`,
  top: `${random(15, 85)}%`,
  size: Math.round(random(110, 200)),
  rotation: Math.round(random(0, 360)),
});

/** An ink stain on the window that soon fades. */
export function InkSplat({ onDone }: { readonly onDone: () => void }) {
  // The initializer runs once per mount, so the blobs keep their places when the component renders
  // again.
  const [blobs] = useState(() => Array.from({ length: BLOBS }, throwBlob));
  const done = useStableCallback(onDone);
  useEffect(() => {
    const timer = setTimeout(done, LASTS_MS);
    // An unmount before the end cancels the timer, so onDone is not called late.
    return () => clearTimeout(timer);
  }, [done]);
  return blobs.map(({ id, left, top, size, rotation }) => (
    <svg
      aria-hidden
      key={id}
      viewBox="0 0 200 200"
      width={size}
      height={size}
      fill="oklch(0.16 0.04 285 / 88%)"
      className="absolute z-50 animate-[seasonal-ink-splat_2.6s_ease-out_forwards]"
      style={{ left, top, transform: `translate(-50%, -50%) rotate(${rotation}deg)` }}
    >
      <path d={OUTLINE} />
      {DROPLETS.map(([cx, cy, r]) => (
        <circle key={cx} cx={cx} cy={cy} r={r} />
      ))}
    </svg>
  ));
}
