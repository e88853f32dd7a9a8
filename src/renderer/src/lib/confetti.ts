export interface ConfettiPiece {
  x: number;
  y: number;
  /** Speeds are in pixels per step, with sixty steps a second. */
  vx: number;
  vy: number;
  rotation: number;
  readonly spin: number;
  readonly gravity: number;
  readonly w: number;
  readonly h: number;
  readonly colour: string;
}

interface Confetti {
  readonly throwPieces: (width: number) => readonly ConfettiPiece[];
  readonly lastsMs: number;
  /** The factor by which each step reduces the speed. */
  readonly drag: number;
}

const STEP_MS = 1000 / 60;
/** The part of the burst after which the pieces fade. */
const FADES_AT = 0.65;

/** From `least` up to, but not including, `most`. */
export const random = (least: number, most: number): number => least + Math.random() * (most - least);

function move(piece: ConfettiPiece, drag: number): void {
  piece.vx *= drag;
  piece.vy = piece.vy * drag + piece.gravity;
  piece.x += piece.vx;
  piece.y += piece.vy;
  piece.rotation += piece.spin;
}

function draw(context: CanvasRenderingContext2D, { x, y, w, h, rotation, colour }: ConfettiPiece): void {
  context.save();
  context.translate(x, y);
  context.rotate(rotation);
  context.fillStyle = colour;
  context.fillRect(-w / 2, -h / 2, w, h);
  context.restore();
}

/**
 * Plays one burst over the whole canvas, at the same speed on every display. The returned function ends it
 * early.
 */
export function playConfetti(canvas: HTMLCanvasElement, confetti: Confetti, onDone?: () => void): () => void {
  const context = canvas.getContext('2d');
  if (!context) return () => {};
  const { clientWidth: width, clientHeight: height } = canvas;
  const scale = devicePixelRatio || 1;
  canvas.width = width * scale;
  canvas.height = height * scale;
  context.scale(scale, scale);
  const pieces = confetti.throwPieces(width);
  let frame = 0;
  let begun: number | undefined;
  let steps = 0;
  const next = (now: number) => {
    begun ??= now;
    const done = (now - begun) / confetti.lastsMs;
    context.clearRect(0, 0, width, height);
    if (done > 1) return onDone?.();
    context.globalAlpha = done > FADES_AT ? 1 - (done - FADES_AT) / (1 - FADES_AT) : 1;
    for (; steps * STEP_MS <= now - begun; steps += 1) for (const piece of pieces) move(piece, confetti.drag);
    for (const piece of pieces) draw(context, piece);
    frame = requestAnimationFrame(next);
  };
  frame = requestAnimationFrame(next);
  return () => cancelAnimationFrame(frame);
}
