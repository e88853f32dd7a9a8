import type { Readable } from 'node:stream';
import { throwIfAborted } from '#node/cancellation';
import { errorOf } from '#node/failure';
import { request } from '#node/http';
import type { OnStage } from '#shared/texts/stages';
import type { JobEvent } from '#shared/types/control/jobs';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { askService, authHeaders, type McServerConnection } from '../control-service';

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

/**
 * Has a control service fill its folder. `onStage` hears what is being done. A cancellation ends only the waiting: the
 * service works on until it is ended.
 */
export async function runMcCreateWithStream(
  service: McServerConnection,
  body: PrepareRequest,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  const { jobId } = await askService(service, 'POST /create', { body, signal });
  const end = await followJob(service, jobId, onStage, signal).catch((cause) => {
    throwIfAborted(signal);
    // The service is gone: it crashed, or somebody has ended it.
    throw new Error('Prepare SSE stream closed before mc_server sent done/error: terminated', { cause });
  });
  if (!('error' in end)) return;
  const error = new Error(end.error);
  throw end.failure ? errorOf(end.failure, { cause: error }) : error;
}
