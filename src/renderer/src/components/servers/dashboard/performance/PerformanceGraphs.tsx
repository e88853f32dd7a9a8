/*
 * Shows a server's current processor load, memory and uptime in three tiles, with a chart of their
 * history below. The live status decides whether useServerPerformance measures at all, and the
 * chosen time range decides which samples it keeps. The tiles read the latest measurement and the
 * chart reads the samples, so the tiles can be newer than the end of the line. If the figures look
 * too low for a custom start script, a notice that can be dismissed appears above the tiles.
 */
import { Clock, Cpu, MemoryStick } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useLiveStatus } from '../../../../hooks/server-hooks';
import { cx } from '../../../../lib/cx';
import type { TabProps } from '../../../../lib/dashboard-tabs';
import { useTranslation } from '../../../../locales/useTranslation';
import { useHostingMember } from '../../../online/shared-world/useSharedWorld';
import { Card } from '../../../ui/Card';
import { Notice } from '../../../ui/Notice';
import { Progress } from '../../../ui/Progress';
import { TabPage } from '../../../ui/TabPage';
import { SegmentedButtons } from '../SegmentedButtons';
import { PerformanceChart } from './PerformanceChart';
import { formatUptime, TIME_SCALES, type TimeScale } from './samples';
import { useServerPerformance } from './useServerPerformance';

/**
 * In megabytes, for servers without a memory setting. At 1024 MB in use the bar is then half full;
 * a setting of 128 would be raised to 256 by the minimum below.
 */
const DEFAULT_RAM = 2048;
/** In megabytes. With a smaller maximum, the bar would always look full. */
const MIN_BAR_MAXIMUM = 256;

/**
 * Object.keys keeps the order in which these keys are written, so the buttons run from the
 * shortest range to the longest.
 */
const SCALES = (Object.keys(TIME_SCALES) as TimeScale[]).map((value) => ({ value, label: value }));

/** The Performance tab: current values and their history. */
export function PerformanceGraphs({ server }: TabProps) {
  const { t } = useTranslation(['dashboard', 'common']);
  // A server without a known live status is treated as offline, so nothing is measured for it.
  const status = useLiveStatus(server.id, (live) => live.status) ?? 'offline';
  const isOnline = status === 'online';
  // A hosting member changes just the texts of the uptime tile and the empty chart. Whether
  // measurements are received still depends on the status.
  const hostingMember = useHostingMember(server);
  // Choosing another range makes the hook start again with no samples, so the placeholder may show
  // until the history arrives.
  const [scale, setScale] = useState<TimeScale>('1m');
  const { samples, latest } = useServerPerformance(server.id, scale, isOnline);
  // Without a measurement, which includes any server that is not online, the tiles show zeros.
  const { cpu = 0, memory = 0, uptime = 0 } = latest ?? {};

  // A script may start the game as a separate process, and then only the script is measured.
  const seemsUnmeasured = server.hasCustomStartScript && status !== 'offline' && cpu < 1 && memory < 100;
  // Kept in this component alone, so the notice can return once the tab has been unmounted and
  // opened again.
  const [isDismissed, setIsDismissed] = useState(false);

  // The chart needs at least two samples to draw a line; with fewer, a text of about the same
  // height takes its place and gives the reason.
  return (
    <TabPage title={t('performanceGraphs.title')} description={t('performanceGraphs.subtitle')}>
      <div className="flex flex-col gap-3">
        {seemsUnmeasured && status !== 'stopping' && !isDismissed && (
          <Notice
            tone="warning"
            title={t('performanceGraphs.customScriptWarningTitle')}
            onDismiss={() => setIsDismissed(true)}
          >
            {t('performanceGraphs.customScriptWarningDesc')}
          </Notice>
        )}
        <div className="grid grid-cols-3 gap-3">
          <Tile icon={<Cpu />} label={t('performanceGraphs.cpuUsage')} value={`${cpu.toFixed(1)}%`}>
            <Progress label={t('performanceGraphs.cpuUsage')} value={cpu} />
          </Tile>
          <Tile
            icon={<MemoryStick />}
            label={t('performanceGraphs.ramUsage')}
            value={`${Math.round(memory)} MB`}
          >
            <Progress
              label={t('performanceGraphs.ramUsage')}
              value={(memory / Math.max(MIN_BAR_MAXIMUM, server.ram ?? DEFAULT_RAM)) * 100}
            />
          </Tile>
          <Tile icon={<Clock />} label={t('performanceGraphs.serverUptime')} value={formatUptime(uptime)}>
            <p className={cx('text-xs', isOnline ? 'text-online' : 'text-muted')}>
              {hostingMember
                ? t('common:status.hosted')
                : t(isOnline ? 'performanceGraphs.online' : 'performanceGraphs.offline')}
            </p>
          </Tile>
        </div>
        <Card className="p-4">
          <div className="mb-4 flex items-center justify-between gap-3">
            <h3 className="font-semibold">{t('performanceGraphs.graphTitle')}</h3>
            <SegmentedButtons options={SCALES} value={scale} onValueChange={setScale} />
          </div>
          {samples.length > 1 ? (
            <PerformanceChart samples={samples} />
          ) : (
            <div className="grid h-64 place-content-center text-center">
              <p className="font-medium">{t('performanceGraphs.noData')}</p>
              <p className="text-muted">
                {hostingMember
                  ? t('performanceGraphs.noDataHosted', {
                      username: hostingMember.name || t('multiHost.statusAction.anotherUser'),
                    })
                  : t(isOnline ? 'performanceGraphs.noDataYet' : 'performanceGraphs.noDataDesc')}
              </p>
            </div>
          )}
        </Card>
      </div>
    </TabPage>
  );
}

interface TileProps {
  readonly icon: ReactNode;
  readonly label: string;
  /**
   * Already formatted, including its unit.
   */
  readonly value: string;
  /** Shown below the value. */
  readonly children: ReactNode;
}

/**
 * A long label is cut off, so its full text is also the tooltip. The fixed height of the last row
 * keeps tiles with a bar and tiles with a text aligned.
 */
function Tile({ icon, label, value, children }: TileProps) {
  return (
    <Card className="flex flex-col gap-2 p-4">
      <p title={label} className="flex items-center gap-2 text-xs text-muted [&>svg]:size-4 [&>svg]:shrink-0">
        {icon}
        <span className="truncate">{label}</span>
      </p>
      <p className="text-xl font-semibold tabular-nums">{value}</p>
      <div className="flex h-4 items-center">{children}</div>
    </Card>
  );
}
