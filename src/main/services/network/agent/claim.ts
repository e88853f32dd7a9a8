import { randomBytes } from 'node:crypto';
import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { HttpError, requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { SingleFlight } from '#node/single-flight';
import { application } from '../../../application';
import { findAgentProgram } from './program';

const POLL_MS = 2000;
const TIMEOUT_MS = 10 * 60 * 1000;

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
  /** Aborted when the user cancels; accepting on the page then has no effect. */
  readonly signal: AbortSignal;
}

/** The page where the user can accept this computer at the moment. */
let currentClaim: Claim | undefined;

async function startClaim(signal: AbortSignal): Promise<Claim> {
  const code = randomBytes(5).toString('hex');
  const claim = { code, agent_type: 'self-managed', version: `${application.name} ${application.version}` };
  await reliableRetry(() => ask('/claim/setup', claim), {
    maxRetries: 2,
    signal,
    shouldRetry: (error) => !isServiceRefusal(error),
  });
  const key = waitForAcceptance(claim, signal).finally(() => {
    if (currentClaim?.key === key) currentClaim = undefined;
  });
  key.catch(() => {}); // avoids an unhandled rejection when no browser opens
  return { page: `${services().tunnels.site}/claim/${code}`, key, signal };
}

/** Returns the new agent's key once the user has accepted. */
async function pollForKey(claim: { readonly code: string }): Promise<string | undefined> {
  const state = await ask('/claim/setup', claim);
  if (state === 'UserRejected') throw new FailureError('tunnelClaimRejected');
  if (state !== 'UserAccepted') return undefined;
  const answer = (await ask('/claim/exchange', { code: claim.code })) as { readonly secret_key?: string };
  if (!answer.secret_key) throw new FailureError('tunnelServiceUnclear');
  return answer.secret_key;
}

/** Whether the service itself refused, and not a proxy or the network. */
const isServiceRefusal = (error: unknown): boolean =>
  error instanceof HttpError
    ? error.status < 500 && ![408, 429].includes(error.status)
    : ['tunnelClaimRejected', 'tunnelServiceFailed', 'tunnelServiceUnclear'].includes(
        knownFailureOf(error)?.code ?? '',
      );

async function waitForAcceptance(claim: { readonly code: string }, signal: AbortSignal): Promise<string> {
  for (const end = performance.now() + TIMEOUT_MS; performance.now() < end; ) {
    try {
      const key = await pollForKey(claim);
      throwIfAborted(signal);
      if (key) return key;
    } catch (error) {
      throwIfAborted(signal);
      if (isServiceRefusal(error)) throw error;
      console.warn('[Playit] Could not check whether the user has accepted; trying again:', messageOf(error));
    }
    await abortableSleep(POLL_MS, signal);
  }
  throw new FailureError('tunnelClaimForgotten');
}

const pageOpenings = new SingleFlight<AbortSignal, Claim>();

/**
 * Lets the user add this computer to an account on the service's website, and returns the new agent's key.
 * A second call opens the same page again; two calls at once open it only once.
 */
export async function claimAgent(
  openLink: (url: string) => Promise<void>,
  signal: AbortSignal,
): Promise<string> {
  const { key } = await pageOpenings.run(signal, async () => {
    await findAgentProgram(); // the service must not create an agent that this computer cannot run
    const claim = currentClaim?.signal === signal ? currentClaim : await startClaim(signal);
    throwIfAborted(signal);
    currentClaim = claim;
    await openLink(claim.page);
    return claim;
  });
  return key;
}
