import { randomBytes } from 'node:crypto';
import { abortableSleep } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { requestJson } from '#node/http';
import { services } from '#node/services';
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
}

/** The page that waits for the user to accept. */
let open: Claim | undefined;

async function begin(): Promise<Claim> {
  const code = randomBytes(5).toString('hex');
  const claim = { code, agent_type: 'self-managed', version: `${application.name} ${application.version}` };
  await ask('/claim/setup', claim);
  const key = whenAccepted(claim).finally(() => {
    open = undefined;
  });
  key.catch(() => {}); // also when no browser opens
  return { page: `${services().tunnels.site}/claim/${code}`, key };
}

async function whenAccepted(claim: { readonly code: string }): Promise<string> {
  for (const end = performance.now() + PATIENCE_MS; performance.now() < end; ) {
    const state = await ask('/claim/setup', claim);
    if (state === 'UserRejected') throw new FailureError('tunnelClaimRejected');
    if (state === 'UserAccepted') {
      const answer = (await ask('/claim/exchange', { code: claim.code })) as { readonly secret_key?: string };
      if (!answer.secret_key) throw new FailureError('tunnelServiceUnclear');
      return answer.secret_key;
    }
    await abortableSleep(POLL_MS);
  }
  throw new FailureError('tunnelClaimForgotten');
}

/**
 * Lets the user take this computer into an account on the service's site, and returns the new agent's key. Who asks
 * again sees the same page once more.
 */
export async function claimAgent(openLink: (url: string) => Promise<void>): Promise<string> {
  open ??= await begin();
  const { page, key } = open;
  await openLink(page);
  return key;
}
