import { noteAnswer } from './reach';

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Whether this is what the sign-in service says when it renews a token, or when it will not. */
async function isOfSignInService(answer: Response): Promise<boolean> {
  const said: unknown = await answer
    .clone()
    .json()
    .catch(() => undefined);
  if (!isRecord(said)) return false;
  if (answer.ok) return Boolean(said.access_token && said.refresh_token && said.user);
  // Each version of the service names its reason elsewhere.
  const isReason =
    Boolean(said.error_code) || typeof said.code === 'string' || said.error === 'invalid_grant';
  return answer.status !== 429 && isReason;
}

async function ask(...[input, init]: Parameters<typeof fetch>): Promise<Response> {
  try {
    const answer = await fetch(input, init);
    noteAnswer(answer.status < 500);
    return answer;
  } catch (error) {
    const isTakenBack = init?.signal?.aborted && Object(init.signal.reason).name !== 'TimeoutError';
    if (!isTakenBack) noteAnswer(false);
    throw error;
  }
}

/**
 * `fetch` for the backend's client. The client ends the sign-in when the renewal of a token fails in any other way than
 * by a lost connection. Only the sign-in service itself may end it: whatever else comes as an answer, such as the page of
 * a hotel's network, an empty record of a proxy or a plea to ask later, counts as a lost connection, after which the
 * client tries again.
 */
export const patientFetch: typeof fetch = async (input, init) => {
  const answer = await ask(input, init);
  if (!String(input).includes('grant_type=refresh_token') || (await isOfSignInService(answer))) return answer;
  throw new TypeError(`fetch failed: the sign-in service cannot be reached (${answer.status})`);
};
