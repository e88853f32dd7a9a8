export interface SeasonalParticle {
  readonly id: number;
  /** In percent of the window's width. */
  readonly left: number;
  readonly delay: string;
  readonly duration: string;
  /** In pixels. */
  readonly size: number;
  /** The distance of the swing to the side. */
  readonly sway: string;
  readonly opacity: number;
  readonly variant: 'a' | 'b' | 'c';
}

const PARTICLE_COUNT = 22;
const VARIANTS = ['a', 'b', 'c'] as const;

const seconds = (value: number): string => `${value.toFixed(1)}s`;

/** Positions from a formula: they look random, but are the same at each start. */
export const SEASONAL_PARTICLES: readonly SeasonalParticle[] = Array.from(
  { length: PARTICLE_COUNT },
  (_, id) => {
    const duration = 14 + (id % 7) * 2.5;
    return {
      id,
      left: (id * 37 + 13) % 100,
      // A negative delay starts each particle part-way through its fall, so that the window is filled at
      // once.
      delay: seconds(-((id * 1.9) % duration)),
      duration: seconds(duration),
      size: 6 + (id % 4) * 3,
      sway: `${(12 + (id % 5) * 6) * (id % 2 ? -1 : 1)}px`,
      opacity: (16 + (id % 4) * 5) / 100,
      variant: VARIANTS[id % 3] ?? 'a',
    };
  },
);
