import { FailureError, withServiceName } from '#node/failure';
import { HttpError, type RequestOptions, requestJson } from '#node/http';
import { services } from '#node/services';
import { refusalWithText } from './refusals';

export interface WebApiRequest
  extends Pick<RequestOptions, 'method' | 'body' | 'signal' | 'timeoutMs' | 'isRepeatable'> {
  readonly headers?: Readonly<Record<string, string>>;
  readonly query?: Readonly<Record<string, string>>;
  /** A name of the action, for the error message if the API gives no reason; or a function that creates the error. */
  readonly what: string | ((status: number) => Error);
}

/** The reason in an API refusal: a JSON object with `error`, or plain text. */
function parseRefusal({ body }: HttpError): { readonly error?: string; readonly text: string } {
  try {
    const { error } = JSON.parse(body) as { readonly error?: unknown };
    if (typeof error === 'string' && error) return { error, text: error };
  } catch {
    // The body is plain text.
  }
  return { text: body.slice(0, 300) };
}

/** Whether the answer comes from a proxy or a hotel's login page instead of the API. */
function isFromProxy(error: unknown): boolean {
  if (error instanceof HttpError) return /^\s*</.test(error.body);
  return error instanceof Error && error.cause instanceof SyntaxError;
}

/** Sends one request to the product's web API with a user's token, and returns the parsed JSON. */
export async function askWebApiAs(
  token: string | undefined,
  path: string,
  { what, query = {}, headers: given, ...options }: WebApiRequest,
): Promise<unknown> {
  const base = services().webApi.replace(/\/$/, '');
  if (!base) throw new FailureError('accountServiceNotSetUp');
  const url = new URL(base + path);
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  const headers = { ...given, ...(token && { authorization: `Bearer ${token}` }) };
  try {
    return await requestJson(url.href, { ...options, headers });
  } catch (error) {
    if (isFromProxy(error)) throw new FailureError('serviceSilent', { service: url.host }, { cause: error });
    if (!(error instanceof HttpError)) throw withServiceName(url.host, error);
    const { error: reason, text } = parseRefusal(error);
    const refusal = reason && refusalWithText(reason, error);
    if (refusal) throw refusal;
    if (!reason && typeof what === 'function') throw what(error.status);
    const message = reason ?? `${what} failed (${error.status})${text && `: ${text}`}`;
    throw new Error(message, { cause: error });
  }
}
