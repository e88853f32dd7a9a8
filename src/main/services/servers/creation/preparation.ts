import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { throwIfAborted } from '#node/cancellation';
import { errorOf } from '#node/failure';
import { request } from '#node/http';
import { type OnStage, type Stage, wordStage } from '#shared/texts/stages';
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

/** Follows a job, which may be silent for long, and answers its last word. */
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

/** The connection breaks a moment before the end of the process is noted. */
const EXIT_IS_NOTED_MS = 100;
const LAST_STAGES = 6;

/** What support needs to find out why a service went away. */
async function describeLoss(serverPath: string, stages: readonly string[]): Promise<string> {
  await sleep(EXIT_IS_NOTED_MS);
  const { pid, alive, exitCode, signal } = getMcServerProcessDebugState(serverPath) ?? {};
  return [
    `mc_server pid=${pid ?? 'n/a'} alive=${alive ?? 'n/a'} exitCode=${exitCode ?? 'n/a'} signal=${signal ?? 'none'}`,
    `lastStages=${stages.slice(-LAST_STAGES).join(' → ') || '(none)'}`,
  ].join(' | ');
}

/**
 * Has a control service fill its folder. `onStage` hears what is being done. A cancellation ends only the waiting: the
 * service works on until it is ended.
 */
export async function runMcCreateWithStream(
  service: McServerConnectionOfServer,
  body: PrepareRequest,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  const { jobId } = await askService(service, 'POST /create', { body, signal });
  const stages: string[] = [];
  const hear = (stage: Stage) => {
    stages.push(wordStage(stage));
    onStage(stage);
  };
  const end = await followJob(service, jobId, hear, signal).catch(async (cause) => {
    throwIfAborted(signal);
    // The service is gone: it crashed, or somebody has ended it.
    const reason = 'Prepare SSE stream closed before mc_server sent done/error: terminated';
    throw new Error(`${reason}\n${await describeLoss(service.serverPath, stages)}`, { cause });
  });
  if (!('error' in end)) return;
  const error = new Error(end.error);
  throw end.failure ? errorOf(end.failure, { cause: error }) : error;
}
