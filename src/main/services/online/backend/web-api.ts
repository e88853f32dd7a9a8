import { FailureError, namingSilent } from '#node/failure';
import { HttpError, type RequestOptions, requestJson } from '#node/http';
import { services } from '#node/services';

export interface WebApiRequest extends Pick<RequestOptions, 'method' | 'body' | 'signal' | 'timeoutMs'> {
  readonly headers?: Readonly<Record<string, string>>;
  readonly query?: Readonly<Record<string, string>>;
  /** What is being done, for the message of a refusal that says nothing itself; or the failure that it then is. */
  readonly what: string | ((status: number) => Error);
}

/** What the web interface says about a refusal: a JSON record with `error`, or any text. */
function wordsOf({ body }: HttpError): { readonly error?: string; readonly text: string } {
  try {
    const { error } = JSON.parse(body) as { readonly error?: unknown };
    if (typeof error === 'string' && error) return { error, text: error };
  } catch {
    // A text.
  }
  return { text: body.slice(0, 300) };
}

/** Whether somebody before the web interface has answered with a page of their own, such as a proxy or a hotel's network. */
function isForeign(error: unknown): boolean {
  if (error instanceof HttpError) return /^\s*</.test(error.body);
  return error instanceof Error && error.cause instanceof SyntaxError;
}

/** Asks the product's web interface once, as the user of the token; its answer is JSON. */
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
    if (isForeign(error)) throw new FailureError('serviceSilent', { service: url.host }, { cause: error });
    if (!(error instanceof HttpError)) throw namingSilent(url.host, error);
    const { error: reason, text } = wordsOf(error);
    if (!reason && typeof what === 'function') throw what(error.status);
    const message = reason ?? `${what} failed (${error.status})${text && `: ${text}`}`;
    throw new Error(message, { cause: error });
  }
}
