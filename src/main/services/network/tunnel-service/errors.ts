import { codeOf, messageOf } from '#node/errors';
import { errorOf, knownFailureOf } from '#node/failure';
import { FAILURES, type Failure, type FailureCode } from '#shared/texts/failures';
import { wordPhrase } from '#shared/texts/phrase';

type PlayitErrorKind =
  /** The agent's key is dead: this computer has to be linked anew. */
  | 'auth-invalid'
  /** The network or a gateway: worth another attempt. */
  | 'transient-network'
  /** A refusal that no further attempt changes, such as a limit. */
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
  /** What the player is told in place of what the code or the message says. */
  readonly failure?: Failure;
}

/** What went wrong between us and the tunnel service. */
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

/** Codes of the service, longer ones before those that they contain, with what the player is told. */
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
  AgentOverLimit: 'tunnelLimitReached',
  OverLimit: 'tunnelLimitReached',
  OverPortLimit: 'tunnelLimitReached',
  AllocNoFreePorts: 'tunnelLimitReached',
  TunnelNotFound: 'tunnelNotFound',
  TunnelNameTooLong: 'tunnelNameTooLong',
  NameTooLong: 'tunnelNameTooLong',
  InvalidTunnelName: 'tunnelNameUnsupported',
} as const;

/** With these a key is dead, whatever the status of the answer. */
export const KEY_CODES = ['InvalidAgentKey', 'AccountDoesNotExist', 'NoLongerValid'] as const;

/** The service may think otherwise a little later. */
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
  /** That is what it says until the agent has connected for the first time. */
  AgentVersionTooOld: 'tunnelAgentNotReady',
} as const;

const TEXTS: Readonly<
  Record<string, (typeof CODES)[keyof typeof CODES] | (typeof OTHER_CODES)[keyof typeof OTHER_CODES]>
> = { ...CODES, ...OTHER_CODES };

/** What a player is told of a code, or of a text that no code explains. */
export function playitFailure(code: string | undefined): Failure {
  if (!code) return { code: 'tunnelServiceUnclear', values: {} };
  if (Object.hasOwn(TEXTS, code)) return { code: TEXTS[code], values: {} } as Failure;
  return { code: 'tunnelServiceFailed', values: { detail: code } };
}

/** What keeps the agent of an account in this state from connecting. */
export const accountObstacle = (status: string | null | undefined): Failure | undefined =>
  status === 'agent-over-limit' || status === 'agent-disabled' || status === 'banned'
    ? playitFailure(status)
    : undefined;

const FOR_USER: readonly FailureCode[] = [
  'tunnelProgramMissing',
  'tunnelConnectionBlocked',
  'tunnelAgentLimitReached',
  'tunnelAgentDisabled',
  'tunnelAccountBanned',
];

/** Only the user can mend this, so that no further attempt is to be waited for. */
export const needsUser = (failure: Failure | undefined): boolean =>
  failure !== undefined && FOR_USER.includes(failure.code);

export const toUserFriendlyPlayitError = (code: string | undefined): string =>
  wordPhrase(FAILURES, playitFailure(code));

const NETWORK_TROUBLE = [
  '10051', // the codes of Windows for a network that is not there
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

/** Whether a text, such as a line of the agent, tells of network trouble that passes. */
export function isTransientPlayitNetworkError(message: string): boolean {
  const text = message.toLowerCase();
  return NETWORK_TROUBLE.some((sign) => text.includes(sign));
}

const info = (kind: PlayitErrorKind, failure: Failure, code?: string): PlayitErrorInfo => ({
  kind,
  ...(code && { code }),
  userMessage: wordPhrase(FAILURES, failure),
  failure,
});

/** What to make of a failure of anything that was done with tunnels. */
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
  const passing = Object.keys(OTHER_CODES).find((one) => message.includes(`"${one}"`));
  const failure =
    knownFailureOf(error) ??
    (passing ? playitFailure(passing) : { code: 'unexpected', values: { detail: message } });
  return { kind: 'unknown', userMessage: message, failure };
}

/** Whether another attempt may go better. */
export const isWorthAnotherTry = (error: unknown): boolean =>
  !['auth-invalid', 'deterministic'].includes(classifyPlayitError(error).kind);

/** The window is told of the service's refusals in a player's words. */
export async function inWords<Value>(work: Promise<Value>): Promise<Value> {
  try {
    return await work;
  } catch (error) {
    if (!(error instanceof PlayitApiError)) throw error;
    throw errorOf(classifyPlayitError(error).failure, { cause: error });
  }
}
