/*
 * Answers the page's request for a diagnostics report and offers the same report to other
 * services. Both go through one SingleFlight, so a request made during a run joins it.
 */
import { SingleFlight } from '#node/single-flight';
import type { SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { collectReport } from './report';

/**
 * There is a single key because the report takes no parameters, so any two callers want the same
 * result.
 */
const reports = new SingleFlight<'report', SystemDiagnosticsReport>();

/** Collects the diagnostics report for support. Simultaneous callers share one run. Never fails. */
export const collectSystemDiagnosticsReport = (): Promise<SystemDiagnosticsReport> =>
  reports.run('report', collectReport);

export function registerDiagnosticsHandlers(): void {
  handle(IPC_CHANNELS.GET_SYSTEM_DIAGNOSTICS, () => collectSystemDiagnosticsReport());
}
