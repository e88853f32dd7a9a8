const COLOURS = ['#22d3ee', '#a78bfa', '#60a5fa', '#4ade80', '#fbbf24', '#f472b6', '#fb923c'];
const PIECES = 50;
const START_MS = 200;
const LASTS_MS = 2600;
/** From here on it fades. */
const FADES_AT = 0.65;

interface Piece {
  x: number;
  y: number;
  vx: number;
  vy: number;
  rotation: number;
  readonly spin: number;
  readonly gravity: number;
  readonly w: number;
  readonly h: number;
  readonly colour: string;
}

const random = (least: number, most: number): number => least + Math.random() * (most - least);

function throwPiece(width: number): Piece {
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

function draw(context: CanvasRenderingContext2D, piece: Piece): void {
  piece.vx *= 0.982;
  piece.vy = piece.vy * 0.982 + piece.gravity;
  piece.x += piece.vx;
  piece.y += piece.vy;
  piece.rotation += piece.spin;
  context.save();
  context.translate(piece.x, piece.y);
  context.rotate(piece.rotation);
  context.fillStyle = piece.colour;
  context.fillRect(-piece.w / 2, -piece.h / 2, piece.w, piece.h);
  context.restore();
}

/** One burst over the whole canvas. The returned function ends it. */
export function throwConfetti(canvas: HTMLCanvasElement): () => void {
  const context = canvas.getContext('2d');
  if (!context || matchMedia('(prefers-reduced-motion: reduce)').matches) return () => {};
  const { clientWidth: width, clientHeight: height } = canvas;
  const scale = devicePixelRatio || 1;
  canvas.width = width * scale;
  canvas.height = height * scale;
  context.scale(scale, scale);
  const pieces = Array.from({ length: PIECES }, () => throwPiece(width));
  let frame = 0;
  let begun: number | undefined;
  const next = (now: number) => {
    begun ??= now;
    const done = (now - begun) / LASTS_MS;
    context.clearRect(0, 0, width, height);
    if (done > 1) return;
    context.globalAlpha = done > FADES_AT ? 1 - (done - FADES_AT) / (1 - FADES_AT) : 1;
    for (const piece of pieces) draw(context, piece);
    frame = requestAnimationFrame(next);
  };
  const start = setTimeout(() => {
    frame = requestAnimationFrame(next);
  }, START_MS);
  return () => {
    clearTimeout(start);
    cancelAnimationFrame(frame);
  };
}
