/*
 * Draws a button of signal bars for one location, with its region and latency in the tooltip. The
 * effect starts a measurement through the shared store, and the component draws again when the
 * store's entry for that location changes.
 */
import { useEffect } from 'react';
import type { PingTargetId } from '#shared/rules/playit-ping';
import { openDialog } from '../../../lib/dialog-events';
import { useTranslation } from '../../../locales/useTranslation';
import { SignalBars } from '../../ui/SignalBars';
import { Tooltip } from '../../ui/Tooltip';
import { latencyOfMeasurement } from './latencies';
import { ms } from './ping-report';
import { runTargetTest, usePlayitPingStore } from './usePlayitPingStore';

/**
 * The latency to one location, measured when this component mounts. A click opens the test of all locations.
 */
export function PlayitPingSignal({ targetId }: { readonly targetId: PingTargetId }) {
  const { t } = useTranslation('common');
  const latency = latencyOfMeasurement(usePlayitPingStore(({ targets }) => targets[targetId]));
  // Runs again when targetId changes. `void` drops the promise, because an effect may return only
  // a cleanup function.
  useEffect(() => void runTargetTest(targetId), [targetId]);
  const words = {
    testing: t('playitPing.testing'),
    failed: t('playitPing.unreachable'),
    none: t('playitPing.waiting'),
  };
  const region = t(`playitPing.regions.${targetId}`);
  // Without a measurement the latency is undefined and picks the 'none' text. The check is on the
  // type, so a latency of 0 still counts as a number.
  const text =
    typeof latency === 'number' ? t('playitPing.estimate', { ms: ms(latency) }) : words[latency ?? 'none'];
  return (
    <Tooltip
      text={
        <>
          {region}
          <br />
          {text}
        </>
      }
    >
      <button
        type="button"
        aria-label={`${region}: ${text}`}
        onClick={() => openDialog('playit-ping')}
        className="-ml-1 grid h-6 shrink-0 place-items-center rounded-md px-1 transition-colors hover:bg-raised"
      >
        <SignalBars latency={latency} />
      </button>
    </Tooltip>
  );
}
