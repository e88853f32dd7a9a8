/*
 * Puts together the whole view of a creation: picture, title, steps and one section below them.
 * The phase of the install state decides most of it, but after completion the server record and
 * its live status are consulted too. A server that has ended unexpectedly by then replaces the
 * success view, and missing tunnels change the status of the steps. While the creation is running,
 * cancelling or failed, the console stays available under the steps.
 */
import { stageOf } from '#shared/texts/stages';
import { useLiveStatus, useServerInfo } from '../../../hooks/server-hooks';
import { unexpectedEndLabel } from '../../../hooks/useLastFailure';
import { formatServerTypeLabel } from '../../../lib/server-types';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { type InstallState, statusOfStep } from '../../../stores/install-state';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { RestartNotice } from '../../network/reachability/RestartNotice';
import { Card } from '../../ui/Card';
import { Notice } from '../../ui/Notice';
import { BlockPicture } from '../../ui/pictures/BlockPicture';
import { BOAT, WRECK } from '../../ui/pictures/scenes';
import { ScrollArea } from '../../ui/ScrollArea';
import { ServerIcon } from '../../ui/ServerIcon';
import { CancelSetupButton } from './CancelSetupButton';
import { ErrorState } from './ErrorState';
import { LANDFALL } from './landfall';
import { ServerAddress } from './ServerAddress';
import { ServerConsole } from './ServerConsole';
import { StatusMessage } from './StatusMessage';
import { StoppedServer } from './StoppedServer';
import { TunnelFailure } from './TunnelFailure';
import { missingTunnelsOf } from './tunnel-needs';

/**
 * The keys are the phases of an install state and, in addition, 'stopped', which is derived below.
 * A new phase needs an entry, or the lookup no longer passes the type check.
 */
const LOOKS = {
  running: { picture: BOAT, title: 'serverStartup.title' },
  cancelling: { picture: BOAT, title: 'serverStartup.title' },
  failed: { picture: WRECK, title: 'serverStartup.titleFailed' },
  complete: { picture: LANDFALL, title: 'serverStartup.titleComplete' },
  stopped: { picture: WRECK, title: 'serverStartup.titleStopped' },
} as const;

interface Props {
  readonly install: InstallState;
  /** Called when the user continues to the new server. */
  readonly onComplete: () => void;
}

/** The progress of a creation, its failure, or the address of the finished server. */
export function ServerStartupScreen({ install, onComplete }: Props) {
  const { t } = useTranslation('setup');
  const { stageText, failureText } = useHostTexts();
  const { serverId, phase, savedConfigSnapshot: config, startupSteps } = install;
  const { serverName = '', serverType, selectedMinecraftVersion } = config;
  // The record is requested only after completion. It can still be absent then, so the code below
  // treats the phase and the record as separate conditions.
  const created = useServerInfo(phase === 'complete' ? serverId : null);
  const missing = missingTunnelsOf(
    created ?? undefined,
    useTunnelsStore(({ meta }) => meta),
  );
  // Only the step list gets this copy. Once the record is there, the current tunnel state
  // overrides the failure stored in the install state, and it also clears it when nothing is
  // missing any more.
  const shown = created ? { ...install, tunnelFailure: missing?.reason } : install;
  // Both parts are needed: the last end stays known after a new start, so a server that is online
  // again must not count as ended.
  const hasEnded = useLiveStatus(
    serverId,
    ({ status, lastEnd }) => status !== 'online' && unexpectedEndLabel(lastEnd) !== undefined,
  );
  // Holds the record itself instead of a flag, so the check also gives StoppedServer its server.
  // Without a record, an unexpected end is not shown as stopped.
  const stopped = hasEnded ? created : undefined;
  // A stopped server wins over the phase. With the phase 'complete' and an unexpected end, the
  // screen shows the wreck and the title for stopped, not the landfall.
  const { picture, title } = LOOKS[stopped ? 'stopped' : phase];
  // The version in the record takes precedence over the one selected, which serves until the
  // record is loaded.
  const version = created?.version ?? selectedMinecraftVersion;
  // This is the text for screen readers. An index outside the list gives undefined, which the
  // rendering below checks for.
  const step = phase === 'complete' ? stageOf('minecraftReady') : startupSteps[install.currentStep];
  // The last section is chosen in order: a stopped server first, then the addresses, otherwise the
  // console. A failed creation thus shows the error panel and the console together. Until the
  // record arrives, the addresses get only the id. The wrapper for warnings hides itself when it
  // is empty, so that its padding leaves no gap.
  return (
    <ScrollArea className="h-full">
      <main className="mx-auto flex w-full max-w-150 flex-col items-center px-5 pt-[7vh] pb-5">
        <BlockPicture {...picture} className="w-[min(15rem,28vh)] rounded-xl" />
        <h1 className="mt-5 text-xl font-semibold">{t(title)}</h1>
        <Card className="mt-5 w-full">
          <header className="flex items-center gap-3 border-b px-5 py-4">
            <ServerIcon
              server={created ?? { id: serverId, name: serverName }}
              className="size-11 rounded-lg"
            />
            <div className="min-w-0">
              <h2 className="truncate text-base font-semibold">{serverName}</h2>
              <p className="truncate text-xs text-muted">
                {[formatServerTypeLabel(serverType), version].filter(Boolean).join(' · ')}
              </p>
            </div>
          </header>
          {/* Screen readers announce each step, but not each percent. */}
          <p role="status" className="sr-only">
            {step && !stopped && stageText(step)}
          </p>
          <ol className="flex flex-col gap-3 p-5">
            {startupSteps.map((step, index) => (
              <StatusMessage
                key={step.code}
                step={step}
                status={statusOfStep(shown, index)}
                details={install.minecraftServerStatusDetails}
                current={index + 1}
                total={startupSteps.length}
              />
            ))}
          </ol>
          {phase === 'failed' && <ErrorState install={install} />}
          {created && !stopped && <TunnelFailure server={created} />}
          {created && !stopped && (
            <div className="flex flex-col gap-3 p-5 pt-0 empty:hidden">
              {install.warnings?.map((warning) => (
                <Notice key={warning.code} tone="warning" title={failureText(warning)} className="py-3!" />
              ))}
              <RestartNotice serverId={serverId} />
            </div>
          )}
          {stopped ? (
            <StoppedServer server={stopped} onComplete={onComplete} />
          ) : phase === 'complete' ? (
            <ServerAddress
              server={created ?? { id: serverId }}
              port={install.assignedPort}
              onComplete={onComplete}
            />
          ) : (
            <ServerConsole install={install}>
              <CancelSetupButton install={install} />
            </ServerConsole>
          )}
        </Card>
      </main>
    </ScrollArea>
  );
}
