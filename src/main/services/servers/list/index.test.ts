/*
 * Tests the module as other services use it, on a test host with a page that records what it
 * receives. One test follows a server through the exported functions and compares the whole
 * sequence of lists sent to the window. The other checks that the folder of a known server is not
 * created as a side effect of writing a file.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { setUpHost } from '../../../testing/host';
import { server } from './testing/setup';

it('serves other services, and sends every change to the window', async () => {
  const { page, leave } = await setUpHost();
  onTestFinished(leave);
  // Imported only after the host is set up, because the module creates its list from the
  // application's data folder as soon as it loads.
  const servers = await import('.');

  const a = server('a', { serverType: 'bedrock', serverPath: '/a' });
  expect(servers.isServerListComplete()).toBe(false);
  expect(await servers.readServerList()).toEqual([]);
  expect(servers.isServerListComplete()).toBe(true);
  await servers.upsertServerInList({
    ...a,
    tunnels: [{ tunnelId: 't', mainBedrock: true }, { tunnelId: 'u' }],
  });
  expect(servers.isBedrockServerId('a')).toBe(true);
  expect(await servers.getServersPath('a')).toBe('/a');
  await expect(servers.getServersPath('b')).rejects.toThrow('Server path not found for serverId: b');

  servers.followTunnels(() => ({ domain: 'a.example' }));
  await servers.refreshServerUrls();
  await servers.updateServersForDeletedTunnel('t');
  // No server is linked to this tunnel, so the list is not changed and nothing is sent. An extra
  // message would break the sequence below.
  await servers.updateServersForDeletedTunnel('unknown');
  await servers.changeServerList(() => []);
  await servers.sendServerList();
  // One entry each for the upsert, the refreshed address, the deleted tunnel, the emptied list and
  // the explicit sending. 'NONE' stands for an empty list.
  expect(page.received('server-list-updated')).toMatchObject([
    [{ id: 'a', server_url: undefined, isModpack: false }],
    [{ server_url: 'a.example' }],
    [{ server_url: undefined, tunnels: [{ tunnelId: 'u' }] }],
    'NONE',
    'NONE',
  ]);
});

it('writing a file for a server does not create its missing folder', async () => {
  const { folder, leave } = await setUpHost();
  onTestFinished(leave);
  const servers = await import('.');
  const { replaceFile } = await import('#node/safe-file');
  const serverPath = join(folder, 'drive', 'a');
  await servers.upsertServerInList(server('a', { serverPath }));
  // The second file lies in a subfolder, but the refusal must still name the server's folder.
  for (const name of ['server.properties', 'vezorivarive/scheduled-tasks.json']) {
    await expect(replaceFile(join(serverPath, name), '')).rejects.toMatchObject({
      failure: { code: 'folderMissing', values: { folder: serverPath } },
    });
  }
  expect(existsSync(serverPath)).toBe(false);
  // Once the server's folder exists, a missing subfolder inside it is created as usual.
  await mkdir(serverPath, { recursive: true });
  await replaceFile(join(serverPath, 'vezorivarive', 'scheduled-tasks.json'), '[]');
});
