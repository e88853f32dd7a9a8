/*
 * Opens an application for one test user and returns its page, mirror and client with helpers for
 * requests. The order matters: set up, load the modules, register the handlers, sign in, then fill
 * the mirror.
 */
import type { HostedBackend } from '../../../../../../sandbox/backend';
import { setUpServers } from '../../../servers/running/testing/setup';

/**
 * Copied once on loading, so every host starts from the same arguments even if an earlier one
 * changed them.
 */
const argv = [...process.argv];

/** Starts a separate application in which a user of this name is signed in. */
export async function openHost(cloud: HostedBackend, name: string) {
  process.argv = [...argv];
  const setup = await setUpServers();
  // Imported only after the setup, because modules such as `recently-joined` take the path of
  // their file from the application as they load.
  const { backendClient } = await import('../../backend');
  const mirror = await import('../../mirror');
  const friends = await import('../../friends');
  const invitations = await import('..');
  const publicServers = await import('../../public-servers');
  mirror.registerMirrorHandlers();
  friends.registerFriendsHandlers();
  invitations.registerInvitationHandlers();
  publicServers.registerPublicServersHandlers();

  const client = await backendClient();
  if (!client) throw new Error('There is no backend');
  const credentials = { email: `${name.toLowerCase()}@example.org`, password: 'secret' };
  const { data } = await client.auth.signInWithPassword(credentials);
  const id = data.user?.id ?? '';
  // The name is set before the mirror is filled, so the mirror starts with it.
  await cloud.query('update users set username = $1 where id = $2', [name, id]);
  await mirror.initializeSupabaseCache(id);

  return {
    ...setup,
    id,
    client,
    mirror,
    invitations,
    ask: (channel: string, request?: object) => setup.page.ask(channel, request),
    /** The first notification of this kind that waits for an answer. */
    asked: (type: string) =>
      setup.page.until(() => mirror.getSupabaseCache().notifications.find((row) => row.type === type)),
    async leave(): Promise<void> {
      await client.removeAllChannels();
      await setup.leave();
    },
  };
}

export type TestHost = Awaited<ReturnType<typeof openHost>>;
