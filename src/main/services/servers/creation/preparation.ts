import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { throwIfAborted } from '#node/cancellation';
import { errorOf } from '#node/failure';
import { request } from '#node/http';
import { formatStage, type OnStage, type Stage } from '#shared/texts/stages';
import type { JobEvent } from '#shared/types/control/jobs';
import type { PrepareRequest } from '#shared/types/prepare-request';
import {
  askService,
  authHeaders,
  getMcServerProcessDebugState,
  type McServerConnection,
  type McServerConnectionOfServer,
} from '../control-service';

async function* eventsIn(stream: Readable): AsyncGenerator<JobEvent> {
  let rest = '';
  for await (const text of stream.setEncoding('utf8')) {
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) if (line.startsWith('data:')) yield JSON.parse(line.slice('data:'.length));
  }
}

/** Follows the events of a job and returns the last one. There is no timeout, because some steps take long. */
async function followJob(
  { url, token }: McServerConnection,
  jobId: string,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<JobEvent> {
  const { statusCode, body } = await request(`${url}/create/${jobId}/stream`, {
    headers: authHeaders(token),
    signal,
    headersTimeout: 0,
    bodyTimeout: 0,
  });
  if (statusCode !== 200) throw new Error(`SSE stream failed: HTTP ${statusCode}`);
  for await (const event of eventsIn(body)) {
    if (!('stage' in event)) return event;
    onStage(event.phrase);
  }
  throw new Error('The stream has ended');
}

/** The connection closes shortly before the exit of the process is recorded. */
const EXIT_REPORT_DELAY_MS = 100;
const LAST_STAGES = 6;

/** Details about a lost service, for support. */
async function describeServiceExit(serverPath: string, stages: readonly string[]): Promise<string> {
  await sleep(EXIT_REPORT_DELAY_MS);
  const { pid, alive, exitCode, signal } = getMcServerProcessDebugState(serverPath) ?? {};
  return [
    `mc_server pid=${pid ?? 'n/a'} alive=${alive ?? 'n/a'} exitCode=${exitCode ?? 'n/a'} signal=${signal ?? 'none'}`,
    `lastStages=${stages.slice(-LAST_STAGES).join(' → ') || '(none)'}`,
  ].join(' | ');
}

/**
 * Makes a control service prepare its folder, and reports each stage. A cancellation stops only the waiting; the caller
 * has to stop the service.
 */
export async function runMcCreateWithStream(
  service: McServerConnectionOfServer,
  body: PrepareRequest,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  const { jobId } = await askService(service, 'POST /create', { body, signal });
  const stages: string[] = [];
  const reportStage = (stage: Stage) => {
    stages.push(formatStage(stage));
    onStage(stage);
  };
  const end = await followJob(service, jobId, reportStage, signal).catch(async (cause) => {
    throwIfAborted(signal);
    // The service has crashed or was killed.
    const reason = 'Prepare SSE stream closed before mc_server sent done/error: terminated';
    throw new Error(`${reason}\n${await describeServiceExit(service.serverPath, stages)}`, { cause });
  });
  if (!('error' in end)) return;
  const error = new Error(end.error);
  throw end.failure ? errorOf(end.failure, { cause: error }) : error;
}
