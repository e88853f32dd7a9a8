/*
 * Renders the decoration of a season from the fixed list of particles: snowflakes for xmas, bats
 * and ghosts for halloween. Each particle brings its own place, size, timing and variant, which
 * become inline styles and custom properties for the animations. No state or timer is involved, so
 * nothing renders again while the particles move.
 */
import type { CSSProperties } from 'react';
import { useTheme } from '../../ui/theme/ThemeProvider';
import './celebrations.css';
import { SEASONAL_PARTICLES, type SeasonalParticle } from './particles';

interface Props {
  readonly season: 'halloween' | 'xmas';
  /** Reduced motion: leaves out the falling particles. */
  readonly hasReducedMotion: boolean;
}

/** The falling particles of a seasonal theme, animated by CSS alone. */
export function SeasonalParticles({ season, hasReducedMotion }: Props) {
  const isXmas = season === 'xmas';
  const Particle = isXmas ? Snowflake : Spook;
  // With reduced motion, xmas keeps the pale band along the top edge, while halloween shows
  // nothing at all.
  return (
    <>
      {isXmas && (
        <div className="absolute inset-x-0 top-0 h-2 bg-[linear-gradient(to_bottom,oklch(0.98_0.01_210/42%),oklch(0.98_0.01_210/12%)_60%,transparent)]" />
      )}
      {!hasReducedMotion &&
        SEASONAL_PARTICLES.map((particle) => <Particle key={particle.id} {...particle} />)}
    </>
  );
}

/**
 * A snowflake uses this twice, for the fall of its wrapper and the spin of its drawing, so both
 * run with the same duration and delay.
 */
const timing = ({ duration, delay }: SeasonalParticle): CSSProperties => ({
  animationDuration: duration,
  animationDelay: delay,
});

/** One of the six arms of a snowflake, upwards from the middle. */
const ARMS = {
  a: 'M12 12V2M9.5 3.5 12 6l2.5-2.5',
  b: 'M12 12V2',
  c: 'M12 8V4',
} as const;

function Snowflake(particle: SeasonalParticle) {
  const { left, size, sway, opacity, variant } = particle;
  // The theme changes colour, glow and strength: a particle with opacity 0.5 is drawn at 0.65 on
  // the dark theme and at 0.75 on the other.
  const isDark = useTheme().theme === 'xmas-dark';
  return (
    <div
      className="absolute top-0 animate-[seasonal-snowfall_linear_infinite]"
      style={{
        ...timing(particle),
        ...{ '--seasonal-sway': sway },
        left: `${left}%`,
        opacity: opacity + (isDark ? 0.15 : 0.25),
        color: isDark ? 'oklch(0.98 0.015 210)' : 'oklch(0.68 0.09 225)',
        filter: isDark ? 'drop-shadow(0 0 3px oklch(0.98 0.01 210 / 55%))' : undefined,
      }}
    >
      <svg
        aria-hidden
        viewBox="0 0 24 24"
        width={size + 8}
        height={size + 8}
        fill="none"
        stroke="currentColor"
        strokeWidth={1.6}
        strokeLinecap="round"
        className="animate-[seasonal-spin_linear_infinite]"
        style={timing(particle)}
      >
        {[0, 60, 120, 180, 240, 300].map((angle) => (
          <path key={angle} d={ARMS[variant]} transform={`rotate(${angle} 12 12)`} />
        ))}
        {variant === 'b' && <path d="M9.5 3.5 12 6l2.5-2.5M9.5 20.5 12 18l2.5 2.5" />}
        {variant === 'c' && <circle cx={12} cy={12} r={2} fill="currentColor" stroke="none" />}
      </svg>
    </div>
  );
}

/**
 * The variant picks only the colour here, whereas for a snowflake it picks the shape.
 */
const SPOOK_COLOURS = {
  a: 'oklch(0.62 0.22 305)',
  b: 'oklch(0.72 0.22 142)',
  c: 'oklch(0.7 0.23 45)',
} as const;

/**
 * Drawn for a view box of 24 by 14.
 */
const BAT =
  'M12 4.6 11 2.4l-.7 1.8C8.2 3.9 6.6 2.4 5.6 0 4.4 2.5 2.3 4.2 0 4.8c2 .8 3.2 2.3 3.5 4.5 1.3-1.3 2.9-1.5 4.2-.6C9.6 9.5 11 11 12 14c1-3 2.4-4.5 4.3-5.3 1.3-.9 2.9-.7 4.2.6.3-2.2 1.5-3.7 3.5-4.5-2.3-.6-4.4-2.3-5.6-4.8-1 2.4-2.6 3.9-4.7 4.2L13 2.4z';
/**
 * Drawn for a view box of 16 by 20. The two eyes are closed shapes inside the body, and the
 * even-odd fill rule of the svg turns them into holes.
 */
const GHOST =
  'M8 0a8 8 0 0 1 8 8v10q-1.33 2.4-2.67 0t-2.66 0-2.67 0-2.67 0-2.66 0T0 18V8a8 8 0 0 1 8-8zM3.8 8.2a1.4 1.8 0 1 0 2.8 0 1.4 1.8 0 1 0-2.8 0zm5.6 0a1.4 1.8 0 1 0 2.8 0 1.4 1.8 0 1 0-2.8 0z';

function Spook(particle: SeasonalParticle) {
  const { id, left, size, sway, opacity, variant } = particle;
  // Even ids become bats and odd ids ghosts. The sizes follow the two view boxes: with size 14, a
  // bat is 24 wide and 14 high (24 * 0.6 = 14.4, rounded), and a ghost is 20 wide and 22 high.
  const isBat = id % 2 === 0;
  return (
    <svg
      aria-hidden
      viewBox={isBat ? '0 0 24 14' : '0 0 16 20'}
      width={size + (isBat ? 10 : 6)}
      height={isBat ? Math.round((size + 10) * 0.6) : size + 8}
      fill={SPOOK_COLOURS[variant]}
      fillRule="evenodd"
      className="absolute top-0 animate-[seasonal-spooky-float_ease-in-out_infinite]"
      style={{
        ...timing(particle),
        ...{ '--seasonal-sway': sway, '--seasonal-opacity': opacity },
        left: `${left}%`,
        opacity,
      }}
    >
      <path d={isBat ? BAT : GHOST} />
    </svg>
  );
}
