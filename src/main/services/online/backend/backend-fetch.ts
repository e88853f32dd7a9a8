import { Deadline } from '#node/cancellation';
import { FIRST_ANSWER_MS, sendTwice } from '#node/http';
import { recordAnswer } from './reach';

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Whether an answer to a token refresh comes from the sign-in service itself. */
async function isOfSignInService(answer: Response): Promise<boolean> {
  const answerBody: unknown = await answer
    .clone()
    .json()
    .catch(() => undefined);
  if (!isRecord(answerBody)) return false;
  if (answer.ok) return Boolean(answerBody.access_token && answerBody.refresh_token && answerBody.user);
  // Versions of the service put the reason in different fields.
  const isReason =
    Boolean(answerBody.error_code) ||
    typeof answerBody.code === 'string' ||
    answerBody.error === 'invalid_grant';
  // 429 only asks for fewer requests: the session is still valid.
  return answer.status !== 429 && isReason;
}

/** Slower lines than this, in bytes per second, cannot send a long list. */
const SLOWEST_UPLOAD = 16 * 1024;

const uploadMs = (body: unknown): number =>
  typeof body === 'string' ? (body.length / SLOWEST_UPLOAD) * 1000 : 0;

/** Reads the whole answer, because its end may be lost as well. */
async function readWhole(answer: Response, deadline: Deadline): Promise<Response> {
  if (!answer.body) return answer;
  const chunks: Uint8Array[] = [];
  for await (const chunk of answer.body) {
    deadline.setLimit(FIRST_ANSWER_MS);
    chunks.push(chunk);
  }
  return new Response(Buffer.concat(chunks), answer);
}

async function ask(...[input, init = {}]: Parameters<typeof fetch>): Promise<Response> {
  const deadline = new Deadline(init.signal ?? undefined);
  deadline.setLimit(FIRST_ANSWER_MS + uploadMs(init.body));
  const send = (signal: AbortSignal) => fetch(input, { ...init, signal });
  const mayRepeat = ['GET', 'HEAD'].includes(init.method ?? 'GET');
  try {
    const begun = await (mayRepeat ? sendTwice(send, deadline.signal) : send(deadline.signal));
    const answer = await readWhole(begun, deadline);
    recordAnswer(answer.status < 500);
    return answer;
  } catch (error) {
    const isCancelled = init.signal?.aborted && Object(init.signal.reason).name !== 'TimeoutError';
    if (!isCancelled) recordAnswer(false);
    throw error;
  } finally {
    deadline.end();
  }
}

/**
 * `fetch` for the backend's client, which ends the session when a token refresh fails for any reason but a
 * lost connection. Answers that do not come from the sign-in service, such as a hotel's login page or a
 * proxy's error, are therefore turned into a lost connection, and the client tries again.
 */
export const backendFetch: typeof fetch = async (input, init) => {
  const answer = await ask(input, init);
  if (!String(input).includes('grant_type=refresh_token') || (await isOfSignInService(answer))) return answer;
  throw new TypeError(`fetch failed: the sign-in service cannot be reached (${answer.status})`);
};
