import type { Readable } from 'node:stream';
import { throwIfAborted } from '#node/cancellation';
import { request } from '#node/http';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { authHeaders, type McServerConnection, mcPost } from '../control-service';

/** What a job tells: its stages, and in the end how it went. */
type JobEvent = { readonly stage: string } | { readonly done: true } | { readonly error: string };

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
  onStage: (stage: string) => void,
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
    onStage(event.stage);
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
  onStage: (stage: string) => void,
  signal: AbortSignal,
): Promise<void> {
  const { jobId } = (await mcPost(service.url, service.token, '/create', body, { signal })) as {
    jobId: string;
  };
  const end = await followJob(service, jobId, onStage, signal).catch((cause) => {
    throwIfAborted(signal);
    // The service is gone: it crashed, or somebody has ended it.
    throw new Error('Prepare SSE stream closed before mc_server sent done/error: terminated', { cause });
  });
  if ('error' in end) throw new Error(end.error);
}
