import { randomBytes } from 'node:crypto';
import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { HttpError, requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { SingleFlight } from '#node/single-flight';
import { application } from '../../../application';

const POLL_MS = 2000;
const PATIENCE_MS = 10 * 60 * 1000;

interface Answer {
  readonly status?: string;
  readonly data?: unknown;
}

async function ask(path: string, body: object): Promise<unknown> {
  const url = services().tunnels.api + path;
  const { status, data } = ((await requestJson(url, { method: 'POST', body })) ?? {}) as Answer;
  if (status !== 'success') {
    throw new FailureError('tunnelServiceFailed', { detail: String(data ?? status) });
  }
  return data;
}

interface Claim {
  readonly page: string;
  readonly key: Promise<string>;
  /** Aborted: whatever the user does there has no effect any more. */
  readonly signal: AbortSignal;
}

/** The page that waits for the user to accept. */
let open: Claim | undefined;

async function begin(signal: AbortSignal): Promise<Claim> {
  const code = randomBytes(5).toString('hex');
  const claim = { code, agent_type: 'self-managed', version: `${application.name} ${application.version}` };
  await reliableRetry(() => ask('/claim/setup', claim), {
    maxRetries: 2,
    signal,
    shouldRetry: (error) => !isAnswer(error),
  });
  const key = whenAccepted(claim, signal).finally(() => {
    if (open?.key === key) open = undefined;
  });
  key.catch(() => {}); // also when no browser opens
  return { page: `${services().tunnels.site}/claim/${code}`, key, signal };
}

/** The new agent's key, once the user has accepted. */
async function look(claim: { readonly code: string }): Promise<string | undefined> {
  const state = await ask('/claim/setup', claim);
  if (state === 'UserRejected') throw new FailureError('tunnelClaimRejected');
  if (state !== 'UserAccepted') return undefined;
  const answer = (await ask('/claim/exchange', { code: claim.code })) as { readonly secret_key?: string };
  if (!answer.secret_key) throw new FailureError('tunnelServiceUnclear');
  return answer.secret_key;
}

/** Whether the service itself has refused, and not just something on the way to it. */
const isAnswer = (error: unknown): boolean =>
  error instanceof HttpError
    ? error.status < 500 && ![408, 429].includes(error.status)
    : ['tunnelClaimRejected', 'tunnelServiceFailed', 'tunnelServiceUnclear'].includes(
        knownFailureOf(error)?.code ?? '',
      );

async function whenAccepted(claim: { readonly code: string }, signal: AbortSignal): Promise<string> {
  for (const end = performance.now() + PATIENCE_MS; performance.now() < end; ) {
    try {
      const key = await look(claim);
      throwIfAborted(signal);
      if (key) return key;
    } catch (error) {
      throwIfAborted(signal);
      if (isAnswer(error)) throw error;
      console.warn('[Playit] Whether the user has accepted is asked again:', messageOf(error));
    }
    await abortableSleep(POLL_MS, signal);
  }
  throw new FailureError('tunnelClaimForgotten');
}

const openings = new SingleFlight<AbortSignal, Claim>();

/**
 * Lets the user take this computer into an account on the service's site, and returns the new agent's key. Who asks
 * again sees the same page once more; two presses in a row open it once.
 */
export async function claimAgent(
  openLink: (url: string) => Promise<void>,
  signal: AbortSignal,
): Promise<string> {
  const { key } = await openings.run(signal, async () => {
    const claim = open?.signal === signal ? open : await begin(signal);
    throwIfAborted(signal);
    open = claim;
    await openLink(claim.page);
    return claim;
  });
  return key;
}
