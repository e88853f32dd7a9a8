/*
 * Checks the client, the sorting of errors and the task queue, with the client's requests going to
 * services from the sandbox. These services start once and are shared, so the tests that call them
 * issue their own keys and create their own client. `outcome` turns the result of a call into a
 * value to compare, while `service.behave` and `service.revoke` set up the failures.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, beforeEach, expect, it } from 'vitest';
import { startStandIns } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { tunnelService } from '../../../../../sandbox/stand-ins/tunnel-service';
import { classifyPlayitError, PlayitApiService, PlayitTaskQueue, toUserFriendlyPlayitError } from '.';

const service = tunnelService();
beforeAll(() => startStandIns(service, connectivity()));
beforeEach(() => {
  service.behave();
  service.requests.length = 0;
});

const outcome = (call: Promise<unknown>) =>
  call.then(
    () => 'answered',
    (error) => classifyPlayitError(error),
  );

it('waits for a key that is being loaded, and fails at once when there will be none', async () => {
  // 200 ms instead of the usual 30 s lets the last check end soon, yet outlasts the 20 ms for
  // which the two calls below are kept waiting.
  const client = new PlayitApiService(200);
  const ask = () => outcome(client.call('agents_rundata', {}));
  expect(await ask()).toMatchObject({ failure: { code: 'tunnelAgentNotReady' } });

  client.expectAgentKey();
  const waiting = [ask(), ask()];
  await sleep(20);
  expect(service.requests).toEqual([]);
  client.setAgentKey(service.issueKey('free'));
  expect(await Promise.all(waiting)).toEqual(['answered', 'answered']);

  client.clearAgentKey();
  expect(await ask()).toMatchObject({ kind: 'deterministic', failure: { code: 'tunnelAccountMissing' } });
  client.expectAgentKey();
  expect(await ask()).toMatchObject({ failure: { code: 'tunnelAgentNotReady' } }); // the wait is limited
});

it('reports a key as invalid once, only if it is in use and the service itself rejects it', async () => {
  const client = new PlayitApiService();
  const rejected: string[] = [];
  client.setOnAuthInvalid(({ key }) => rejected.push(key));
  const [first, second] = [service.issueKey('free'), service.issueKey('free')];
  client.setAgentKey(first);

  service.behave({ refuse: 403, times: 1 }); // a proxy
  expect(await outcome(client.call('agents_rundata', {}))).toMatchObject({ kind: 'unknown' });
  expect(rejected).toEqual([]);

  service.revoke(first);
  // The call leaves with the first key, and its answer takes 100 ms. After about 30 ms the second
  // key is set, so the late rejection no longer matches `#key`: the call still throws, but the
  // callback does not run.
  service.behave({ delayMs: 100, times: 1 });
  const late = outcome(client.call('agents_rundata', {}));
  await sleep(30);
  client.setAgentKey(second);
  expect(await late).toMatchObject({ kind: 'auth-invalid', code: 'InvalidAgentKey' });
  expect(rejected).toEqual([]);

  service.revoke(second);
  // The first round stores the key in `#rejectedKey`; the second finds it there and throws without
  // reporting it again.
  for (let call = 0; call < 2; call++) await outcome(client.call('agents_rundata', {}));
  expect(rejected).toEqual([second]);
});

it('retries when a gateway cannot reach the service', async () => {
  const client = new PlayitApiService();
  client.setAgentKey(service.issueKey('free'));
  // 503 is handled by `#refusal`, a failed connection by `unreachable`; the caller must see the
  // same result.
  for (const refuse of [503, 'connection'] as const) {
    service.behave({ refuse });
    expect(await outcome(client.call('login_guest', {}))).toMatchObject({
      kind: 'transient-network',
      failure: { code: 'tunnelServiceSilent' },
    });
  }
});

// The order of the checks matters: key codes, then network trouble, then refusals. So
// InvalidAgentKey wins over 'timeout', and ETIMEDOUT over 'OverLimit'. 'AgentDisabledOverLimit'
// also contains 'OverLimit', and is found because it stands earlier in `CODES`.
it.each([
  ['tunnels_create failed: {"data":"AgentDisabledOverLimit"}', 'deterministic', 'AgentDisabledOverLimit'],
  ['{"data":"TunnelNameTooLong"}', 'deterministic', 'TunnelNameTooLong'],
  ['{"data":"AccountTunnelLimitReached"}', 'deterministic', 'AccountTunnelLimitReached'],
  ['{"data":"AccountHasFlaggedTunnel"}', 'deterministic', 'AccountHasFlaggedTunnel'],
  ['{"data":"TunnelTypeBlockedOnRegion"}', 'deterministic', 'TunnelTypeBlockedOnRegion'],
  ['{"data":"RegionChangePending"}', 'deterministic', 'RegionChangePending'],
  ['InvalidAgentKey after a timeout', 'auth-invalid', 'InvalidAgentKey'],
  ['connect ETIMEDOUT, OverLimit', 'transient-network', 'TRANSIENT_NETWORK'],
  ['something else', 'unknown', undefined],
])('classifies %s as %s', (message, kind, code) => {
  expect(classifyPlayitError(new Error(message))).toMatchObject({ kind, ...(code && { code }) });
});

it('translates the codes of the service', () => {
  expect(toUserFriendlyPlayitError('')).toBe('An unexpected Playit error occurred.');
  expect(toUserFriendlyPlayitError('Odd')).toBe('Playit error: Odd');
  expect(toUserFriendlyPlayitError('requires-premium')).toBe(
    'This feature or allocation requires Playit Premium.',
  );
});

it('runs tasks one after another, and tries a refused one at most twice', async () => {
  const queue = new PlayitTaskQueue();
  const seen: string[] = [];
  const refused = queue.add(async () => {
    seen.push('refused');
    throw new Error('RequiresPlayitPremium');
  });
  // Added while the first task is unfinished: its place in `seen` shows that a task's repeats end
  // before the next task starts, and that a rejection does not stop the queue.
  const next = queue.add(async () => seen.push('next'));
  await expect(refused).rejects.toThrow('RequiresPlayitPremium');
  await next;
  expect(seen).toEqual(['refused', 'refused', 'next']);
});
