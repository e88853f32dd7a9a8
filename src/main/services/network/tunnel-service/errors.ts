import { codeOf, messageOf } from '#node/errors';
import { errorOf, knownFailureOf } from '#node/failure';
import { FAILURES, type Failure, type FailureCode } from '#shared/texts/failures';
import { formatPhrase } from '#shared/texts/phrase';

type PlayitErrorKind =
  /** The service rejects the agent's key: this computer must be linked again. */
  | 'auth-invalid'
  /** The network or a gateway failed, so a retry may succeed. */
  | 'transient-network'
  /** A refusal that a retry cannot change, such as a limit. */
  | 'deterministic'
  | 'unknown';

export interface PlayitErrorInfo {
  readonly kind: PlayitErrorKind;
  readonly code?: string;
  /** In English, for logs. */
  readonly userMessage: string;
  readonly failure: Failure;
}

interface Details extends ErrorOptions {
  readonly kind: PlayitErrorKind;
  readonly code?: string;
  readonly httpStatus?: number;
  /** The failure to show to the user. Without it, the code or the message decides. */
  readonly failure?: Failure;
}

/** An error of the tunnel service or of the connection to it. */
export class PlayitApiError extends Error {
  override readonly name = 'PlayitApiError';
  readonly kind: PlayitErrorKind;
  readonly code?: string;
  readonly httpStatus?: number;
  readonly failure?: Failure;

  constructor(message: string, { kind, code, httpStatus, failure, ...options }: Details) {
    super(message, options);
    Object.assign(this, { code, httpStatus, failure });
    this.kind = kind;
  }
}

/** Refusals that a retry cannot change, and what the user sees. A code that contains another one comes first. */
const CODES = {
  RequiresVerifiedAccount: 'tunnelsNeedVerifiedEmail',
  RequiresPlayitPremium: 'tunnelsNeedPremium',
  'requires-premium': 'tunnelsNeedPremium',
  'over-port-limit': 'tunnelLimitReached',
  AccountPortLimitReached: 'tunnelLimitReached',
  AccountTunnelLimitReached: 'tunnelLimitReached',
  AccountHasFlaggedTunnel: 'tunnelFlagged',
  TunnelTypeBlockedOnRegion: 'tunnelRegionNotForKind',
  RegionChangePending: 'tunnelStillMoving',
  AgentDisabledOverLimit: 'tunnelAgentLimitReached',
  AgentOverLimit: 'tunnelLimitReached', // a limit of the agent's tunnels
  OverLimit: 'tunnelLimitReached',
  OverPortLimit: 'tunnelLimitReached',
  AllocNoFreePorts: 'tunnelLimitReached',
  TunnelNotFound: 'tunnelNotFound',
  TunnelNameTooLong: 'tunnelNameTooLong',
  NameTooLong: 'tunnelNameTooLong',
  InvalidTunnelName: 'tunnelNameUnsupported',
} as const;

/** Codes that mean that a key is invalid, whatever the HTTP status. */
export const KEY_CODES = ['InvalidAgentKey', 'AccountDoesNotExist', 'NoLongerValid'] as const;

/** Codes that may be gone after a retry. */
const OTHER_CODES = {
  'agent-over-limit': 'tunnelAgentLimitReached',
  'agent-disabled': 'tunnelAgentDisabled',
  AccountBanned: 'tunnelAccountBanned',
  banned: 'tunnelAccountBanned',
  InvalidAgentKey: 'tunnelKeyRejected',
  AccountDoesNotExist: 'tunnelKeyRejected',
  NoLongerValid: 'tunnelKeyRejected',
  InvalidPortCount: 'tunnelPortCountInvalid',
  'public-port-not-available': 'tunnelPublicPortTaken',
  /** The service also answers this until the agent has connected for the first time. */
  AgentVersionTooOld: 'tunnelAgentNotReady',
} as const;

const FAILURE_CODES: Readonly<
  Record<string, (typeof CODES)[keyof typeof CODES] | (typeof OTHER_CODES)[keyof typeof OTHER_CODES]>
> = { ...CODES, ...OTHER_CODES };

/** The failure that the user sees for a code, or for a text without a known code. */
export function playitFailure(code: string | undefined): Failure {
  if (!code) return { code: 'tunnelServiceUnclear', values: {} };
  if (Object.hasOwn(FAILURE_CODES, code)) return { code: FAILURE_CODES[code], values: {} } as Failure;
  return { code: 'tunnelServiceFailed', values: { detail: code } };
}

/** The failure that keeps the agent from connecting while the account has this status. */
export const accountFailureOf = (status: string | null | undefined): Failure | undefined =>
  status === 'agent-over-limit' || status === 'agent-disabled' || status === 'banned'
    ? playitFailure(status)
    : undefined;

const FAILURES_FOR_USER: readonly FailureCode[] = [
  'tunnelProgramMissing',
  'tunnelConnectionBlocked',
  'tunnelAgentLimitReached',
  'tunnelAgentDisabled',
  'tunnelAccountBanned',
];

/** Whether only the user can solve the problem, so that retries are useless. */
export const needsUserAction = (failure: Failure | undefined): boolean =>
  failure !== undefined && FAILURES_FOR_USER.includes(failure.code);

export const toUserFriendlyPlayitError = (code: string | undefined): string =>
  formatPhrase(FAILURES, playitFailure(code));

const NETWORK_TROUBLE = [
  '10051', // the codes of Windows for an unreachable network
  '10054', // and for a connection that was reset
  'networkunreachable',
  'network is unreachable',
  'connectionreset',
  'connection reset',
  'control session expired',
  'etimedout',
  'timeout',
  'econnreset',
  'fetch failed',
  'enotfound',
];

/** Whether a text, such as a line of the agent's log, reports passing network trouble. */
export function isTransientPlayitNetworkError(message: string): boolean {
  const text = message.toLowerCase();
  return NETWORK_TROUBLE.some((sign) => text.includes(sign));
}

const info = (kind: PlayitErrorKind, failure: Failure, code?: string): PlayitErrorInfo => ({
  kind,
  ...(code && { code }),
  userMessage: formatPhrase(FAILURES, failure),
  failure,
});

/** Sorts any error of a tunnel operation by whether a retry can help and what the user sees. */
export function classifyPlayitError(error: unknown): PlayitErrorInfo {
  if (error instanceof PlayitApiError) {
    const { kind, code, message } = error;
    return info(kind, error.failure ?? playitFailure(code || message), code);
  }
  const message = messageOf(error);
  if (KEY_CODES.some((code) => message.includes(code))) {
    return info('auth-invalid', playitFailure('InvalidAgentKey'), 'InvalidAgentKey');
  }
  if (isTransientPlayitNetworkError(`${message} ${codeOf(error) ?? ''}`)) {
    return info('transient-network', { code: 'tunnelServiceUnsteady', values: {} }, 'TRANSIENT_NETWORK');
  }
  const code = Object.keys(CODES).find((one) => message.includes(one));
  if (code) return info('deterministic', playitFailure(code), code);
  const otherCode = Object.keys(OTHER_CODES).find((one) => message.includes(`"${one}"`));
  const failure =
    knownFailureOf(error) ??
    (otherCode ? playitFailure(otherCode) : { code: 'unexpected', values: { detail: message } });
  return { kind: 'unknown', userMessage: message, failure };
}

/** Whether a retry may succeed. */
export const isRetryable = (error: unknown): boolean =>
  !['auth-invalid', 'deterministic'].includes(classifyPlayitError(error).kind);

/** Replaces errors of the tunnel service with texts that players understand. */
export async function withPlayerMessage<Value>(work: Promise<Value>): Promise<Value> {
  try {
    return await work;
  } catch (error) {
    if (!(error instanceof PlayitApiError)) throw error;
    throw errorOf(classifyPlayitError(error).failure, { cause: error });
  }
}
