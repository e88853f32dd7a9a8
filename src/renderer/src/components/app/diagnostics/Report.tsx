/*
 * Lays out a loaded diagnostics report as cards and loads nothing itself. Report passes the same
 * object to each card in the upper grid, which picks out its own part and turns it into lines,
 * while the two lists below get just their slice. PingSummary differs from the other cards: it
 * also subscribes to the ping store, whose measurements win over those in the report, so it can
 * change while the report stays the same. Values that may be missing are replaced by a text here,
 * so each card keeps its place in the layout.
 */
import { Coffee, Cpu, Gauge, Layers, MonitorCog, Network, TriangleAlert } from 'lucide-react';
import { getBestTargetId } from '#shared/rules/playit-ping';
import type { SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import { useTranslation } from '../../../locales/useTranslation';
import { dataCentreOf } from '../../network/latency/data-centres';
import { PlayitPingButton } from '../../network/latency/PlayitPingButton';
import { ms } from '../../network/latency/ping-report';
import { usePlayitPingStore } from '../../network/latency/usePlayitPingStore';
import { Badge } from '../../ui/Badge';
import { CopyLine } from '../../ui/CopyLine';
import { useCopy } from '../../ui/useCopy';
import { FillBar } from './FillBar';
import { formatBytes, formatMb, formatUptime, shareOf, stageOfVersion } from './figures';
import { RecentFailures } from './RecentFailures';
import { RunningServers } from './RunningServers';
import { Section } from './Section';

interface Props {
  readonly report: SystemDiagnosticsReport;
}

/** Three columns of full height, or fewer in a narrow window, in the same order. */
export const Report = ({ report }: Props) => (
  <div className="flex flex-col gap-3">
    <div className="grid gap-3 min-[47.5rem]:grid-cols-2 min-[68.75rem]:grid-cols-3">
      <div className="flex min-w-0 flex-col gap-3 *:last:flex-1">
        <Application report={report} />
        <OperatingSystem report={report} />
      </div>
      <div className="flex min-w-0 flex-col gap-3 *:last:flex-1">
        <Hardware report={report} />
        <Java report={report} />
      </div>
      <div className="flex min-w-0 flex-col gap-3 *:last:flex-1 min-[47.5rem]:max-[68.75rem]:col-span-2 min-[47.5rem]:max-[68.75rem]:flex-row min-[47.5rem]:max-[68.75rem]:*:flex-1">
        <PingSummary report={report} />
        <TunnelService report={report} />
      </div>
    </div>
    <div className="grid gap-3 min-[68.75rem]:grid-cols-2">
      <RunningServers servers={report.servers} />
      <RecentFailures failures={report.recentErrors} />
    </div>
  </div>
);

/** Some programs print their name before the version. */
const versionIn = (text: string): string => text.replace(/^\D*(?=\d)/, 'v');

/**
 * The shell line shows shortened versions and hands the full strings over as its report. A shell
 * version of "Shell 38.1.2" becomes "v38.1.2" through versionIn and then "v38.1", while the
 * runtime version keeps all its parts. A text without a digit passes through versionIn unchanged.
 */
function Application({ report: { app } }: Props) {
  const { t } = useTranslation('common');
  // Undefined for a version without a known pre-release name, which leaves the badge out:
  // "1.4.0-beta.2" gives "Beta", "1.0.0" gives nothing.
  const stage = stageOfVersion(app.version);
  // Every channel other than "beta" is shown as the latest one.
  const channel = app.buildChannel === 'beta' ? 'diagnostics.channelBeta' : 'diagnostics.channelLatest';
  return (
    <Section icon={Layers} title={t('diagnostics.application')}>
      <CopyLine
        label={t('diagnostics.appVersion')}
        value={`v${app.version}`}
        badge={stage && <Badge tone="accent">{stage}</Badge>}
      />
      <CopyLine
        label={t('diagnostics.desktopShell')}
        value={`${versionIn(app.shellVersion).replace(/^(v\d+\.\d+)\..*/, '$1')} / ${versionIn(app.runtimeVersion)}`}
        report={`${app.shellVersion}, Node.js ${app.runtimeVersion}`}
      />
      <CopyLine label={t('diagnostics.webEngine')} value={versionIn(app.webEngineVersion)} />
      <CopyLine label={t('diagnostics.updateChannel')} value={t(channel)} />
    </Section>
  );
}

/**
 * An empty distribution name falls back to the type and release of the system. The uptime is shown
 * in rounded-down minutes, so 90061 seconds read "1d 1h 1m", and the report text carries the exact
 * seconds.
 */
function OperatingSystem({ report: { os } }: Props) {
  const { t } = useTranslation('common');
  return (
    <Section icon={MonitorCog} title={t('diagnostics.operatingSystem')}>
      <CopyLine label={t('diagnostics.distributionOs')} value={os.distro || `${os.type} ${os.release}`} />
      <CopyLine label={t('diagnostics.platformArch')} value={`${os.platform} (${os.arch})`} />
      <CopyLine label={t('diagnostics.kernelRelease')} value={os.release} />
      <CopyLine
        label={t('diagnostics.systemUptime')}
        value={formatUptime(os.uptimeSeconds)}
        report={t('diagnostics.uptimeSeconds', { seconds: os.uptimeSeconds })}
      />
    </Section>
  );
}

/**
 * Takes whole percent, and both limits are exclusive: 70 is still "accent", 71 to 85 is "warning"
 * and 86 upwards is "danger". The higher limit has to be tested first, because a value above 85 is
 * also above 70.
 */
const memoryTone = (used: number) => {
  if (used > 85) return 'danger';
  return used > 70 ? 'warning' : 'accent';
};

/**
 * Only the memory bar gets a tone from its usage; the storage bar keeps FillBar's default at any
 * fill level.
 */
function Hardware({ report: { cpu, memory, storage } }: Props) {
  const { t } = useTranslation('common');
  // A whole number from 0 to 100, and 0 when the total is 0, so the available share can be taken
  // as 100 minus this and the two always add up. With 12288 of 16384 MB used it is 75, which
  // leaves 25 available and makes the bar a warning.
  const usedMemory = shareOf(memory.usedMb, memory.totalMb);
  const [freeMemory, allMemory] = [formatMb(memory.freeMb), formatMb(memory.totalMb)];
  const { defaultServerDirectory: folder, freeBytes, totalBytes } = storage;
  // formatBytes turns a missing figure into "Unknown", so both texts can be built even when the
  // disk could not be measured.
  const [free, total] = [formatBytes(freeBytes), formatBytes(totalBytes)];
  // The used space is total minus free, so both figures are needed. The comparison is with
  // undefined because 0 free bytes is a real measurement: a full disk must show a full bar. When
  // either is missing, FillBar gets no share and leaves the bar out.
  const isDiskKnown = totalBytes !== undefined && freeBytes !== undefined;
  return (
    <Section icon={Cpu} title={t('diagnostics.hardware')}>
      <CopyLine
        label={t('diagnostics.cpuProcessor')}
        value={`${cpu.model || t('diagnostics.unknownCpu')} (${t('diagnostics.logicalCores', { count: cpu.cores })})`}
      />
      <FillBar
        label={t('diagnostics.systemRamMemory')}
        note={`${t('diagnostics.percentUsed', { percent: usedMemory })} · ${t('diagnostics.percentAvailable', { percent: 100 - usedMemory })}`}
        used={usedMemory}
        tone={memoryTone(usedMemory)}
        value={t('diagnostics.ramFreeTotal', { free: freeMemory, total: allMemory })}
        report={`Free RAM: ${freeMemory} / Total: ${allMemory}`}
        hint={t('diagnostics.clickToCopyRam')}
      />
      <FillBar
        label={t('diagnostics.serverStorageDir')}
        note={folder}
        used={isDiskKnown ? shareOf(totalBytes - freeBytes, totalBytes) : undefined}
        value={
          totalBytes === undefined
            ? t('diagnostics.storageFree', { free })
            : t('diagnostics.storageFreeTotal', { free, total })
        }
        report={`Directory: ${folder} (Free: ${free} / Total: ${total})`}
        hint={t('diagnostics.clickToCopyStorage')}
      />
    </Section>
  );
}

/**
 * Shows the default runtime first and then one line for each detected installation. Without a
 * default version the first line says that none was detected and has no badge. An installation
 * whose major version is 0 or missing is labelled "Java ?".
 */
function Java({ report: { java } }: Props) {
  const { t } = useTranslation('common');
  // This path belongs to the default runtime. Inside the list below, the same name means the path
  // of the installation, which is also the React key and so must be unique among them.
  const { defaultJavaPath: path, defaultJavaVersion: version, installations } = java;
  return (
    <Section icon={Coffee} title={t('diagnostics.java')}>
      <CopyLine
        label={t('diagnostics.defaultActiveJava')}
        value={version ? `Java ${version}` : t('diagnostics.javaNotDetected')}
        report={path || undefined}
        badge={version && <Badge tone="accent">{t('diagnostics.badgeActive')}</Badge>}
      />
      <p className="px-1.5 pt-1 text-xs text-muted">
        {installations.length > 0
          ? t('diagnostics.detectedRuntimes', { count: installations.length })
          : t('diagnostics.noAdditionalJava')}
      </p>
      {installations.map(({ path, majorVersion, isQuorlJava }) => (
        <CopyLine
          key={path}
          isPath
          label={`Java ${majorVersion || '?'}`}
          value={path}
          badge={isQuorlJava && <Badge>{t('diagnostics.badgeManaged')}</Badge>}
        />
      ))}
    </Section>
  );
}

/** The nearest locations of the tunnel service, from the last measurement. */
function PingSummary({ report: { playitPing } }: Props) {
  const { t } = useTranslation('common');
  // The store's result comes first and the report's is the fallback. Both may be missing, and the
  // lines below treat null and undefined alike.
  const anycast = usePlayitPingStore(({ targets }) => targets.GlobalAnycast?.result) ?? playitPing?.anycast;
  const measured = usePlayitPingStore(({ allResults }) => allResults);
  // The two sets are not merged: a single region measured in this window replaces all of the
  // report's results. That keeps the comparison for the best region within one source.
  const results = Object.keys(measured).length > 0 ? measured : (playitPing?.results ?? {});
  // Without a best region, bestResult is falsy too, and the line shows the waiting text.
  const best = getBestTargetId(results);
  const bestResult = best && results[best];
  // There are three cases: no result yet shows "waiting", a result with an error shows
  // "unreachable", and any other shows the estimate. The data centre is joined to the estimate
  // only if it is known, so no separator is left dangling.
  const isReached = anycast && !anycast.error;
  const failed = t(anycast ? 'playitPing.unreachable' : 'playitPing.waiting');
  return (
    <Section icon={Gauge} title={t('playitPing.title')} end={<PlayitPingButton />}>
      <CopyLine
        label={t('playitPing.anycast')}
        value={
          isReached
            ? [t('playitPing.estimate', { ms: ms(anycast.latencyAvg) }), dataCentreOf(anycast)]
                .filter(Boolean)
                .join(' · ')
            : failed
        }
      />
      <CopyLine
        label={t('playitPing.best')}
        value={
          bestResult
            ? `${t(`playitPing.regions.${best}`)} · ${ms(bestResult.latencyAvg)} ms`
            : t('playitPing.waiting')
        }
      />
    </Section>
  );
}

/**
 * An account status of "ready" has a translated badge, any other is shown as the raw word, and an
 * empty one gives no badge. The last error appears whether or not the service is running, and a
 * click anywhere on its panel copies the full text.
 */
function TunnelService({ report: { playit } }: Props) {
  const { t } = useTranslation('common');
  const { copy } = useCopy();
  const { isRunning, pid, agentId, accountStatus, tunnelCount, lastError } = playit;
  // Used only while the service runs; without a process id the text simply leaves the number out.
  const running = pid ? t('diagnostics.serviceRunningPid', { pid }) : t('diagnostics.serviceRunning');
  return (
    <Section icon={Network} title={t('diagnostics.playit')}>
      <CopyLine
        label={t('diagnostics.serviceStatus')}
        value={isRunning ? running : t('diagnostics.serviceStopped')}
        badge={
          <Badge tone={isRunning ? 'online' : 'plain'}>
            {t(isRunning ? 'diagnostics.badgeOnline' : 'diagnostics.badgeOffline')}
          </Badge>
        }
      />
      <CopyLine
        label={t('diagnostics.activeTunnels')}
        value={t('diagnostics.tunnelsAllocated', { count: tunnelCount })}
        badge={
          accountStatus && (
            <Badge>{accountStatus === 'ready' ? t('diagnostics.badgeActive') : accountStatus}</Badge>
          )
        }
      />
      <CopyLine label={t('diagnostics.agentId')} value={agentId || t('diagnostics.noneRegistered')} />
      {lastError && (
        <button
          type="button"
          title={t('diagnostics.clickToCopyError')}
          onClick={() => copy(lastError)}
          className="mt-1 rounded-lg bg-danger/15 p-2 text-left text-xs"
        >
          <strong className="flex items-center gap-2 font-medium text-danger">
            <TriangleAlert aria-hidden className="size-3.5" />
            {t('diagnostics.playitErrorNotice')}
          </strong>
          <span className="wrap-anywhere">{lastError}</span>
        </button>
      )}
    </Section>
  );
}
