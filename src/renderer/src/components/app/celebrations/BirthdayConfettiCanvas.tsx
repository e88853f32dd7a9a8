/*
 * Throws one burst of confetti over the area around it and reports when it is over. This code
 * decides how each piece starts, and playConfetti runs the animation on the canvas.
 */
import { useEffect, useRef } from 'react';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { type ConfettiPiece, playConfetti, random } from '../../../lib/confetti';

const CONFETTI_COLORS = ['#06b6d4', '#a855f7', '#3b82f6', '#10b981', '#f59e0b', '#ec4899', '#f97316'];
const PIECES = 85;

/** Starts at the middle of the top edge and flies up and sideways before it falls. */
function throwPiece(width: number): ConfettiPiece {
  // Zero is straight up, and the limits are 85.5 degrees to either side. Upwards is negative on a
  // canvas: direction 0 with speed 10 gives vx 0 and vy between -7.5 and -10.5.
  const direction = random(-0.475, 0.475) * Math.PI;
  const speed = random(5, 15);
  return {
    x: width * random(0.3, 0.7),
    y: random(40, 70),
    vx: Math.sin(direction) * speed * 1.3,
    vy: -Math.cos(direction) * speed * 0.5 - random(2.5, 5.5),
    rotation: random(0, 2 * Math.PI),
    spin: random(-0.1, 0.1),
    gravity: random(0.16, 0.24),
    w: random(6, 11),
    h: random(4, 10),
    colour: CONFETTI_COLORS[Math.floor(Math.random() * CONFETTI_COLORS.length)] ?? '',
  };
}

const throwPieces = (width: number) => Array.from({ length: PIECES }, () => throwPiece(width));

interface Props {
  /** In milliseconds. */
  readonly duration?: number;
  readonly onDone: () => void;
}

export function BirthdayConfettiCanvas({ duration = 3200, onDone }: Props) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // The effect depends on this function, so a new identity on each render would start the burst
  // again.
  const done = useStableCallback(onDone);
  useEffect(
    () =>
      canvas.current
        ? playConfetti(canvas.current, { throwPieces, lastsMs: duration, drag: 0.985 }, done)
        : undefined,
    [duration, done],
  );
  return <canvas ref={canvas} className="absolute inset-0 z-50 size-full" />;
}
