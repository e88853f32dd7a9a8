/**
 * `fetch` for the backend's client. The client ends the sign-in when the renewal of a token is refused. Only the sign-in
 * service itself may refuse it: the page of a hotel's network or of a company's filter, and a plea to ask later, count as
 * a lost connection, after which the client tries again.
 */
export const patientFetch: typeof fetch = async (input, init) => {
  const answer = await fetch(input, init);
  if (answer.ok || !String(input).includes('grant_type=refresh_token')) return answer;
  const isOfService = answer.headers.get('content-type')?.includes('json') === true;
  if (isOfService && answer.status !== 429) return answer;
  throw new TypeError(`fetch failed: the sign-in service cannot be reached (${answer.status})`);
};
