/* The background of the game's server list: a generated tile of 16 by 16 pixels. */

const SIZE = 16;
const BROWNS = ['#2e2118', '#382a1f', '#3f2f22', '#46352a', '#33261d'];

/** Looks random, but is the same each time. */
const shadeAt = (x: number, y: number): string =>
  BROWNS[((x * 7 + y * 13 + x * y * 5 + ((x ^ y) << 1)) % 11) % BROWNS.length] ?? '';

function draw(): string {
  const pixels = Array.from({ length: SIZE * SIZE }, (_, place) => {
    const [x, y] = [place % SIZE, Math.floor(place / SIZE)];
    return `<rect x="${x}" y="${y}" width="1" height="1" fill="${shadeAt(x, y)}"/>`;
  });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${SIZE} ${SIZE}" shape-rendering="crispEdges">${pixels.join('')}</svg>`;
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`;
}

export const DIRT = draw();
