/*
 * Pins the number of particles and the exact values of the first two, so that a change to the
 * formula or to its text formats fails here.
 */
import { expect, it } from 'vitest';
import { SEASONAL_PARTICLES } from './particles';

it('spreads the particles over the window, the same way each time', () => {
  expect(SEASONAL_PARTICLES).toHaveLength(22);
  expect(SEASONAL_PARTICLES.slice(0, 2)).toEqual([
    { id: 0, left: 13, delay: '0.0s', duration: '14.0s', size: 6, sway: '12px', opacity: 0.16, variant: 'a' },
    {
      id: 1,
      left: 50,
      delay: '-1.9s',
      duration: '16.5s',
      size: 9,
      sway: '-18px',
      opacity: 0.21,
      variant: 'b',
    },
  ]);
});
