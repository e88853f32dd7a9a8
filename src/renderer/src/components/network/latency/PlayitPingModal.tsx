/*
 * Shows measured latencies to the tunnel service: a card for the global address and a table of the
 * regions. The measurements live in `usePlayitPingStore`. The dialog starts, cancels and repeats
 * them, while the card and the table read the store on their own. Only the choice between the
 * simple and the advanced view is local state; it is passed down to both and also shapes the
 * copied report.
 */
import { Copy, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { getBestTargetId, PING_TARGET_IDS, type PingTargetId } from '#shared/rules/playit-ping';
import type { PlayitPingSummary } from '#shared/types/contract/network/latency';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Card } from '../../ui/Card';
import { Dialog } from '../../ui/Dialog';
import { ScrollArea } from '../../ui/ScrollArea';
import { SignalBars } from '../../ui/SignalBars';
import { type Column, Table } from '../../ui/Table';
import { Tooltip } from '../../ui/Tooltip';
import { answeringLocation, dataCentreOf } from './data-centres';
import { getSortedPingTargets, latencyIn, latencyOfMeasurement } from './latencies';
import { ipText, ms, pingReport } from './ping-report';
import { cancelFullTest, refreshFullTest, runFullTest, usePlayitPingStore } from './usePlayitPingStore';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** The latency of each location of the tunnel service. Measurements run only while the dialog is open. */
export function PlayitPingModal({ open, onOpenChange }: Props) {
  const { t } = useTranslation('common');
  const { allResults, fullTestStatus } = usePlayitPingStore();
  const [isAdvanced, setIsAdvanced] = useState(false);
  // `cancelFullTest` is returned as the cleanup, so it runs when `open` turns false and also on
  // unmount. Without it a test could go on behind a closed dialog.
  useEffect(() => {
    if (!open) return;
    refreshFullTest();
    return cancelFullTest;
  }, [open]);
  const isRunning = fullTestStatus === 'running';
  // Counts every location that has an entry, including those whose entry holds an error. The
  // figure shows progress, not how many locations can be reached.
  const measuredCount = Object.keys(allResults).length;

  const copy = async () => {
    // Copies the results as they are now, in the current view, so a report made during a test
    // holds just what has arrived. The clipboard reports a refusal through `success`, which is why
    // the answer is checked before the toast.
    const answer = await host().clipboard.writeText(pingReport(allResults, isAdvanced, t));
    if (answer.success) toast.success(t('playitPing.copied'));
    else toast.error(t('playitPing.copyFailed'));
  };

  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="large"
      height={640}
      fills
      title={t('playitPing.title')}
      description={t('playitPing.description')}
      footerNote={
        <Button
          variant="quiet"
          className="-ml-3"
          aria-pressed={isAdvanced}
          onClick={() => setIsAdvanced(!isAdvanced)}
        >
          {t(isAdvanced ? 'playitPing.simpleMode' : 'playitPing.advancedMode')}
        </Button>
      }
      footer={
        <>
          <Button variant="quiet" disabled={measuredCount === 0} onClick={() => void copy()}>
            <Copy aria-hidden />
            {t('playitPing.copy')}
          </Button>
          {isRunning && <Button onClick={cancelFullTest}>{t('playitPing.cancel')}</Button>}
          <Button variant="main" onClick={() => void runFullTest()}>
            <RefreshCw
              aria-hidden
              className={isRunning ? 'animate-spin motion-reduce:animate-none' : undefined}
            />
            {t('playitPing.rerun')}
          </Button>
        </>
      }
    >
      <div className="flex min-h-0 flex-1 flex-col gap-3 pt-1">
        <AnycastResult isAdvanced={isAdvanced} />
        <p role="status" className="text-xs text-muted tabular-nums">
          {t(`playitPing.status.${fullTestStatus}`)} · {measuredCount} / {PING_TARGET_IDS.length}
        </p>
        <ScrollArea fade className="-mx-5 min-h-0 flex-1">
          <div className="px-5 pb-4">
            <RegionResults isAdvanced={isAdvanced} />
          </div>
        </ScrollArea>
      </div>
    </Dialog>
  );
}

/** The global address, which most tunnels use. */
function AnycastResult({ isAdvanced }: { readonly isAdvanced: boolean }) {
  const { t } = useTranslation('common');
  // The selector picks this one target, since the global address is kept apart from the regions in
  // `allResults`.
  const anycast = usePlayitPingStore(({ targets }) => targets.GlobalAnycast);
  // Gives a number or a state: 'testing', 'failed', or undefined when there is no measurement.
  // `words` has a text for each, with 'none' in place of undefined.
  const latency = latencyOfMeasurement(anycast);
  // The details need a numeric latency. In the states 'testing' and 'failed' a result in the store
  // is ignored, so old figures do not appear next to a text that contradicts them.
  const result = typeof latency === 'number' ? anycast?.result : undefined;
  const words = {
    testing: t('playitPing.testing'),
    failed: t('playitPing.unreachable'),
    none: t('playitPing.waiting'),
  };
  return (
    <Card className="flex min-h-17 shrink-0 items-center gap-4 px-4 py-3">
      <SignalBars latency={latency} />
      <div className="min-w-0 flex-1">
        <h3 className="font-medium">{t('playitPing.anycast')}</h3>
        {!result && typeof latency !== 'number' && (
          <p className="text-xs text-muted">{words[latency ?? 'none']}</p>
        )}
        {result && (
          <p className="selectable text-xs text-muted tabular-nums">
            {answeringLocation(result)} · {t('playitPing.avg')}: {ms(result.latencyAvg)} ms
            {isAdvanced &&
              ` · ${t('playitPing.minMax')}: ${ms(result.latencyMin)} / ${ms(result.latencyMax)} ms · ${t('playitPing.jitter')}: ±${ms(result.latencyJitter)} ms`}
          </p>
        )}
      </div>
      {result && (
        <Tooltip text={t('playitPing.ipExplanation')}>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users need the focus to see the tooltip. */}
          <span tabIndex={0} className="rounded-md">
            <Badge tone={result.clientIpChanged ? 'starting' : 'plain'}>{ipText(result, t)}</Badge>
          </span>
        </Tooltip>
      )}
    </Card>
  );
}

/**
 * One row of the table, in one of three cases: no result while the location is waiting, a result
 * with an error, or a result with figures. The cells must check for the first two before they read
 * a figure.
 */
interface RegionResult {
  readonly id: PingTargetId;
  readonly result: PlayitPingSummary | undefined;
}

function RegionResults({ isAdvanced }: { readonly isAdvanced: boolean }) {
  const { t } = useTranslation('common');
  const results = usePlayitPingStore((state) => state.allResults);
  // Worked out from all results at once, so the badge can move to another row while a test is
  // running.
  const best = getBestTargetId(results);
  // Builds the cells of the advanced columns. Without usable figures they stay empty, because the
  // average column already gives the reason. For a minimum of 12 and a maximum of 20, the range
  // cell has the form "12 / 20 ms", with both numbers passed through `ms`.
  const figure = (text: (result: PlayitPingSummary) => string) => {
    return ({ result }: RegionResult) => (result && !result.error ? text(result) : null);
  };
  // Rebuilt on each render, as the texts depend on the language and the columns on the view. The
  // advanced view adds two columns at the end and makes the region column narrower to give them
  // room.
  const columns: readonly Column<RegionResult>[] = [
    {
      id: 'region',
      header: t('playitPing.region'),
      width: isAdvanced ? 'w-52' : 'w-72',
      cell: ({ id }) => (
        <span className="flex items-center gap-2">
          <span className="truncate">{t(`playitPing.regions.${id}`)}</span>
          {id === best && <Badge tone="online">{t('playitPing.best')}</Badge>}
        </span>
      ),
    },
    {
      id: 'pop',
      header: t('playitPing.pop'),
      // The dash covers both a missing result and a failed one; the average column tells them
      // apart.
      cell: ({ result }) => (
        <span className="text-xs text-muted">{result && !result.error ? dataCentreOf(result) : '—'}</span>
      ),
    },
    {
      id: 'signal',
      header: t('playitPing.signal'),
      width: 'w-16',
      // Called for waiting and failed rows too, so `latencyIn` has to accept undefined and results
      // with an error.
      cell: ({ result }) => <SignalBars latency={latencyIn(result)} />,
    },
    {
      id: 'average',
      header: t('playitPing.avg'),
      width: 'w-28',
      align: 'end',
      // An entry with an error reads "unreachable" and a missing entry "waiting", so the check of
      // `result` alone is enough in the second branch.
      cell: ({ result }) =>
        result && !result.error ? (
          `${ms(result.latencyAvg)} ms`
        ) : (
          <span className="text-xs text-muted">
            {t(result ? 'playitPing.unreachable' : 'playitPing.waiting')}
          </span>
        ),
    },
    ...(isAdvanced
      ? [
          {
            id: 'range',
            header: t('playitPing.minMax'),
            width: 'w-34',
            align: 'end',
            cell: figure(({ latencyMin, latencyMax }) => `${ms(latencyMin)} / ${ms(latencyMax)} ms`),
          } as const,
          {
            id: 'jitter',
            header: t('playitPing.jitter'),
            width: 'w-24',
            align: 'end',
            cell: figure(({ latencyJitter }) => `±${ms(latencyJitter)} ms`),
          } as const,
        ]
      : []),
  ];
  // The rows follow the sorted ids and look up their results, so a location without a result still
  // gets a row. The order can change as results arrive; with the id as the key, a row keeps its
  // identity when it moves.
  return (
    <Card className="overflow-hidden">
      <Table
        label={t('playitPing.title')}
        columns={columns}
        rows={getSortedPingTargets(results).map((id) => ({ id, result: results[id] }))}
        rowKey={({ id }) => id}
      />
    </Card>
  );
}
