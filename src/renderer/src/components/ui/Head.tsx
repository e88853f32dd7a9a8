/*
 * Draws a player's head as a small SVG inside a portrait frame. One hash of the name selects skin,
 * hair colour and fringe, so the same name gets the same face on every render without anything
 * being stored.
 */
import { hashName } from './hash-name';
import { Portrait, type PortraitProps } from './Portrait';

const SKINS = [
  'color-mix(in oklab, var(--art-cloth), var(--art-earth) 25%)',
  'color-mix(in oklab, var(--art-cloth), var(--art-earth) 55%)',
  'color-mix(in oklab, var(--art-earth), var(--art-wood) 35%)',
] as const;

const HAIRS = [
  'var(--art-wood)',
  'var(--art-deep)',
  'color-mix(in oklab, var(--art-wood), var(--art-deep))',
  'color-mix(in oklab, var(--art-earth), var(--art-glow) 40%)',
  'color-mix(in oklab, var(--art-wood), var(--danger) 30%)',
] as const;

/** A face of eight by eight pixels, as in the game. Its hair depends on the name, to tell players apart. */
function PixelFace({ name }: { readonly name: string }) {
  const number = hashName(name);
  // Skin and hair repeat together every 15 numbers (3 × 5), so dividing by 15 first lets the
  // fringe vary independently, giving 60 combinations. For 47, skin and hair are both index 2 and
  // the fringe is 3, which ends at x = 4 and is cut one pixel higher.
  const fringe = Math.floor(number / 15) % 4;
  return (
    <svg viewBox="0 0 8 8" shapeRendering="crispEdges" aria-hidden>
      <path fill={SKINS[number % 3]} d="M0 0h8v8H0z" />
      <path fill={HAIRS[number % 5]} d={`M0 0h8v4h-1v-${fringe % 2 ? 1 : 2}H${1 + fringe}v1H1v1H0z`} />
      <path fill="var(--art-cloth)" d="M1 4h1v1H1zM6 4h1v1H6z" />
      <path fill="var(--art-deep)" d="M2 4h1v1H2zM5 4h1v1H5z" />
      <path fill="var(--art-wood)" d="M3 6h2v1H3z" />
    </svg>
  );
}

/** The head of a player. */
export function Head(props: PortraitProps) {
  return (
    <Portrait {...props} shape={props.size === 'small' ? 'rounded-md' : 'rounded-lg'}>
      <PixelFace name={props.name} />
    </Portrait>
  );
}
