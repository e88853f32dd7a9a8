import { AuthClient } from '@supabase/supabase-js';
import { PostHog } from 'posthog-node';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startStandIns } from '../services-file';
import type { StandIn } from '../stand-in';
import { analytics } from './analytics';
import { backend } from './backend';
import { connectivity } from './connectivity';

/** Starts the stand-ins and returns the service addresses as a process of the application reads them. */
async function open(...standIns: StandIn[]) {
  onTestFinished(await startStandIns(...standIns));
  // Makes the import below evaluate the module again, so that nothing it kept from an earlier test
  // is reused.
  vi.resetModules();
  return (await import('#node/services')).services();
}

test('the application is online while the probes respond, and contacts no real service', async () => {
  const probes = connectivity();
  const services = await open(probes);
  expect(JSON.stringify(services)).not.toContain('https://');
  const { defaultHealthCheck } = await import('#node/retry');
  expect(await defaultHealthCheck()).toBe(true);
  probes.behave({ refuse: 503 });
  expect(await defaultHealthCheck()).toBe(false);
});

test('analytics keep the events that the client sends', async () => {
  const standIn = analytics();
  const { endpoint, projectKey } = (await open(standIn)).analytics;
  // With `flushAt: 2`, the second capture fills the batch. `shutdown` then waits for what is still
  // being sent, so the events can be checked right after it.
  const client = new PostHog(projectKey, { host: endpoint, flushAt: 2 });
  const failed = vi.fn();
  client.on('error', failed);
  client.capture({ distinctId: 'somebody', event: 'server_created', properties: { type: 'paper' } });
  client.capture({ distinctId: 'somebody', event: 'server_started' });
  await client.shutdown();
  expect(failed).not.toHaveBeenCalled();
  expect(standIn.events).toMatchObject([
    { event: 'server_created', distinct_id: 'somebody', properties: { type: 'paper' } },
    { event: 'server_started' },
  ]);
});

test('the backend signs in and renews the sign-ins that it gave', async () => {
  const standIn = backend();
  const { url } = (await open(standIn)).backend;
  const client = new AuthClient({ url: `${url}/auth/v1`, autoRefreshToken: false, persistSession: false });
  standIn.sessions.lifetimeSeconds = 600;
  const first = await client.signInWithPassword({ email: 'mara@example.org', password: 'any' });
  expect(first.data.session?.expires_in).toBe(600);
  const renewed = await client.refreshSession();
  expect(renewed.data.user?.email).toBe('mara@example.org');
  expect(renewed.data.session?.access_token).not.toBe(first.data.session?.access_token);
  const unknown = await client.refreshSession({ refresh_token: 'made up' });
  expect(unknown.error?.code).toBe('refresh_token_not_found');
});
