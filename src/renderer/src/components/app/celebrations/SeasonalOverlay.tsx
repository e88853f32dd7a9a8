import { Suspense, useEffect, useState } from 'react';
import { useMediaQuery } from '../../../hooks/useMediaQuery';
import { loadLater } from '../../../lib/load-later';
import { seasonOfTheme } from '../theme/seasons';
import { useTheme } from '../theme/ThemeProvider';
import { onEasterEgg } from './easter-egg-events';

const SeasonalParticles = loadLater(async () => (await import('./SeasonalParticles')).SeasonalParticles);
const InkSplat = loadLater(async () => (await import('./InkSplat')).InkSplat);
const BirthdayConfettiCanvas = loadLater(
  async () => (await import('./BirthdayConfettiCanvas')).BirthdayConfettiCanvas,
);

/**
 * What falls over the window in the themes of a season, and two small celebrations. Nothing here can be clicked,
 * focused or read out; while nothing falls there is nothing at all.
 */
export function SeasonalOverlay() {
  const season = seasonOfTheme(useTheme().theme)?.icon;
  const isStill = useMediaQuery('(prefers-reduced-motion: reduce)');
  /** When the last one began; each new one takes the place of the one before. */
  const [splat, setSplat] = useState<number>();
  const [burst, setBurst] = useState<number>();
  useEffect(
    () =>
      onEasterEgg((type) => {
        if (type === 'ink-splat') setSplat(Date.now());
        if (type === 'birthday' && !isStill) setBurst(Date.now());
      }),
    [isStill],
  );
  const isBursting = burst !== undefined && !isStill;
  if (!season && splat === undefined && !isBursting) return null;
  return (
    <div aria-hidden className="pointer-events-none fixed inset-0 z-10 overflow-hidden select-none">
      <Suspense>
        {isBursting && <BirthdayConfettiCanvas key={`burst-${burst}`} onDone={() => setBurst(undefined)} />}
      </Suspense>
      <Suspense>
        {splat !== undefined && <InkSplat key={`splat-${splat}`} onDone={() => setSplat(undefined)} />}
      </Suspense>
      <Suspense>{season && <SeasonalParticles season={season} isStill={isStill} />}</Suspense>
    </div>
  );
}
