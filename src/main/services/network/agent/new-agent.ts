import { STATUS_CODES } from 'node:http';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { HttpError, requestJson } from '#node/http';
import { services } from '#node/services';
import { analyticsService } from '../../app/analytics';
import { errorRingBufferService, generateCorrelationId } from '../../app/failures';
import { redactText } from '../../app/redaction';

const SNIPPET_LENGTH = 500;

const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = { win32: 'windows', darwin: 'macos' };
const platformName = (): string => PLATFORMS[process.platform] ?? process.platform;

export interface NewAgent {
  readonly agent_secret_key: string;
  /** The account has its maximum of agents. This agent works only after another one was removed. */
  readonly agent_over_limit: boolean;
}

const agentIn = (answer: unknown): Partial<NewAgent> => {
  const record = (answer ?? {}) as Partial<NewAgent> & { readonly data?: Partial<NewAgent> | null };
  return record.data ?? record;
};

async function requestAgent(path: string, more: object, signal?: AbortSignal): Promise<NewAgent> {
  const url = services().webApi + path;
  const body = {
    agent_name: 'VezorIvarive',
    self_managed: true,
    platform: platformName(),
    ...more,
    channel: 'beta', // required by the web API, and not the channel of the application's updates
  };
  const agent = agentIn(await requestJson(url, { method: 'POST', body, signal }));
  if (!agent.agent_secret_key) throw new Error(`Missing agent_secret_key in response from ${url}`);
  return { agent_secret_key: agent.agent_secret_key, agent_over_limit: agent.agent_over_limit === true };
}

/** The text of a refusal, without the key that it may contain. */
const describe = (error: unknown) =>
  error instanceof HttpError
    ? `HTTP ${error.status}: ${STATUS_CODES[error.status] ?? ''}`
    : redactText(messageOf(error));

/**
 * Creates an account without sign-up. Undefined when the service no longer offers that: the user then has
 * to link one.
 */
export async function createGuestAccount(signal?: AbortSignal): Promise<string | undefined> {
  if (!services().webApi) return undefined;
  const startedAt = performance.now();
  try {
    return (await requestAgent('/api/playit/create-guest', {}, signal)).agent_secret_key;
  } catch (error) {
    if (signal?.aborted) throw error;
    if (error instanceof HttpError && error.body.includes('NoLongerSupported')) return undefined;
    recordGuestFailure(error, Math.round(performance.now() - startedAt));
    throw error;
  }
}

/** The last failure that was recorded. An offline computer retries often, but reports need each reason only once. */
let lastRecorded = '';

function recordGuestFailure(error: unknown, duration_ms: number): void {
  if (lastRecorded === describe(error)) return;
  lastRecorded = describe(error);
  const refusal = error instanceof HttpError ? error : undefined;
  const [correlationId, platform] = [generateCorrelationId('tunnel'), platformName()];
  errorRingBufferService.recordFailure({
    category: 'tunnel_setup',
    code: refusal ? `HTTP_${refusal.status}` : 'TUNNEL_GUEST_FAILURE',
    correlationId,
    error: lastRecorded,
    context: { platform },
  });
  void analyticsService.track('create_guest_failure', {
    correlation_id: correlationId,
    platform,
    duration_ms,
    ...(refusal
      ? {
          status: refusal.status,
          statusText: STATUS_CODES[refusal.status],
          body_snippet: redactText(refusal.body).slice(0, SNIPPET_LENGTH),
        }
      : { error: lastRecorded }),
  });
}

/** Creates an agent in the account that a code from the service's website belongs to. */
export async function createLinkedAgent(accountSetupCode: string): Promise<NewAgent> {
  if (!services().webApi) throw new FailureError('tunnelLinkCodesUnavailable');
  try {
    return await requestAgent('/api/playit/create-agent', { account_setup_code: accountSetupCode });
  } catch (error) {
    if (!(error instanceof HttpError)) throw error;
    // The agent may exist already, in an account with too many agents.
    const agent = agentIn(parse(error.body));
    if (agent.agent_over_limit) {
      if (agent.agent_secret_key) return agent as NewAgent;
      throw new FailureError('tunnelAgentLimitReached', {}, { cause: error });
    }
    throw new FailureError('tunnelLinkCodeRefused', { status: describe(error) }, { cause: error });
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/**
 * Tells the service that this application now runs the agent of an older version. The service refuses if it
 * knows that already.
 */
export async function makeSelfManaged(key: string, signal?: AbortSignal): Promise<void> {
  const { productApi } = services();
  if (!productApi) return;
  try {
    const body = { agent_secret_key: key };
    await requestJson(`${productApi}/make_self_managed`, { method: 'POST', body, signal });
  } catch (error) {
    if (!(error instanceof HttpError) || error.status >= 500) throw error;
  }
}
