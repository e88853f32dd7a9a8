import { Suspense, useEffect, useState } from 'react';
import { useMediaQuery } from '../../../hooks/useMediaQuery';
import { onEasterEgg } from '../../../lib/easter-egg-events';
import { loadLater } from '../../../lib/load-later';
import { seasonOfTheme } from '../../ui/theme/seasons';
import { useTheme } from '../../ui/theme/ThemeProvider';

const SeasonalParticles = loadLater(async () => (await import('./SeasonalParticles')).SeasonalParticles);
const InkSplat = loadLater(async () => (await import('./InkSplat')).InkSplat);
const BirthdayConfettiCanvas = loadLater(
  async () => (await import('./BirthdayConfettiCanvas')).BirthdayConfettiCanvas,
);

/**
 * The falling particles of the seasonal themes, and two small celebrations. The overlay ignores clicks, focus
 * and screen readers, and renders nothing while there is nothing to show.
 */
export function SeasonalOverlay() {
  const season = seasonOfTheme(useTheme().theme)?.icon;
  const hasReducedMotion = useMediaQuery('(prefers-reduced-motion: reduce)');
  /** The start time of the latest splat, which replaces the previous one. */
  const [splat, setSplat] = useState<number>();
  const [burst, setBurst] = useState<number>();
  useEffect(
    () =>
      onEasterEgg((type) => {
        if (type === 'ink-splat') setSplat(Date.now());
        if (type === 'birthday' && !hasReducedMotion) setBurst(Date.now());
      }),
    [hasReducedMotion],
  );
  const isBursting = burst !== undefined && !hasReducedMotion;
  if (!season && splat === undefined && !isBursting) return null;
  return (
    <div aria-hidden className="pointer-events-none fixed inset-0 z-10 overflow-hidden select-none">
      <Suspense>
        {isBursting && <BirthdayConfettiCanvas key={`burst-${burst}`} onDone={() => setBurst(undefined)} />}
      </Suspense>
      <Suspense>
        {splat !== undefined && <InkSplat key={`splat-${splat}`} onDone={() => setSplat(undefined)} />}
      </Suspense>
      <Suspense>
        {season && <SeasonalParticles season={season} hasReducedMotion={hasReducedMotion} />}
      </Suspense>
    </div>
  );
}
