/*
 * Describes one burst of confetti and starts it after a short delay, leaving the drawing to
 * playConfetti. Users who prefer reduced motion get no burst.
 */
import { type ConfettiPiece, playConfetti, random } from '../../../lib/confetti';

const COLOURS = ['#22d3ee', '#a78bfa', '#60a5fa', '#4ade80', '#fbbf24', '#f472b6', '#fb923c'];
const PIECES = 50;
const START_MS = 200;

function throwPiece(width: number): ConfettiPiece {
  // An angle from straight up, at most 76.5 degrees to either side. At angle 0 and speed 12, vx is
  // 0 and vy lies between -8.5 and -10.5; negative is upwards on a canvas.
  const direction = random(-0.425, 0.425) * Math.PI;
  const speed = random(4, 12);
  return {
    x: width / 2 + random(-40, 40),
    y: random(35, 55),
    vx: Math.sin(direction) * speed * 1.2,
    vy: -Math.cos(direction) * speed * 0.5 - random(2.5, 4.5),
    rotation: random(0, 2 * Math.PI),
    spin: random(-0.09, 0.09),
    gravity: random(0.18, 0.26),
    w: random(5, 9),
    h: random(4, 9),
    colour: COLOURS[Math.floor(Math.random() * COLOURS.length)] ?? '',
  };
}

const BURST = {
  throwPieces: (width: number) => Array.from({ length: PIECES }, () => throwPiece(width)),
  lastsMs: 2600,
  drag: 0.982,
};

/** One burst over the whole canvas. The returned function ends it early. */
export function throwConfetti(canvas: HTMLCanvasElement): () => void {
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return () => {};
  let end = () => {};
  const start = setTimeout(() => {
    end = playConfetti(canvas, BURST);
  }, START_MS);
  // Works at any time: before the delay is over it cancels the timer, and afterwards end stops the
  // running burst.
  return () => {
    clearTimeout(start);
    end();
  };
}
